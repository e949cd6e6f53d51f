/** What the interface may load. `'self'` covers its own files; `app:` does so in shells that keep that scheme. */
const PACKAGED_DIRECTIVES = {
  'default-src': "'none'",
  'script-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: blob: app:",
  'font-src': "'self' data:",
  'media-src': "'self' blob: app:",
  'connect-src': "'self' app:",
  'frame-src': "'none'",
  'object-src': "'none'",
  'base-uri': "'none'",
  'form-action': "'none'",
  'frame-ancestors': "'none'",
}

/** The development server puts scripts into the document and talks to it over a socket. */
const DEV_DIRECTIVES = {
  ...PACKAGED_DIRECTIVES,
  'script-src': "'self' 'unsafe-inline'",
  'connect-src': "'self' ws: http://localhost:* ws://localhost:* app:",
}

const render = (directives: Record<string, string>): string =>
  Object.entries(directives)
    .map(([name, value]) => `${name} ${value}`)
    .join('; ')

export const PACKAGED_CSP = render(PACKAGED_DIRECTIVES)
export const DEV_CSP = render(DEV_DIRECTIVES)
