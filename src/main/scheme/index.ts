export { enforceDevCsp, registerAppSchemeHandler } from './app-scheme.ts'
export { APP_ORIGIN, rendererEntryUrl, rendererOrigin } from './renderer-address.ts'
