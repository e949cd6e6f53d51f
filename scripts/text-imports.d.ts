// Files that the build takes in as text.
declare module '*.sql?raw' {
  const text: string
  export default text
}

declare module '*.ts?script' {
  const text: string
  export default text
}

declare module '*.ts?worker-script' {
  const text: string
  export default text
}

/** As a data address. */
declare module '*.woff2' {
  const address: string
  export default address
}
