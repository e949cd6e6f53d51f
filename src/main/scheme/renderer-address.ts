import { BRAND } from '../../shared/brand.ts'

export const APP_ORIGIN = `${BRAND.appScheme}://${BRAND.appHost}`
const APP_INDEX_URL = `${APP_ORIGIN}/`

/** What the main window loads: the built interface, or an unpackaged build's development server. */
export function rendererEntryUrl(isPackaged: boolean, env: NodeJS.ProcessEnv = process.env): string {
  return (!isPackaged && env.ORVO_RENDERER_URL) || APP_INDEX_URL
}

export function rendererOrigin(isPackaged: boolean, env: NodeJS.ProcessEnv = process.env): string {
  const url = rendererEntryUrl(isPackaged, env)
  const origin = URL.canParse(url) ? new URL(url).origin : 'null'
  // An opaque origin is shared by every page that has none, and the app's own scheme counts as opaque too.
  return origin === 'null' ? APP_ORIGIN : origin
}
