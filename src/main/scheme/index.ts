export { enforceDevCsp, registerAppSchemeHandler } from './app-scheme.ts'
export { rendererEntryUrl, rendererOrigin } from './renderer-address.ts'
