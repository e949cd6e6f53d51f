/**
 * Named like keys, these files hold the public certificates without which no HTTPS connection stands. Python's packages
 * bring their own, mostly into the project.
 */
export const PUBLIC_CERTIFICATES_OF_PACKAGES = '^.*/site-packages/.*/(cacert|roots)[.]pem$'
