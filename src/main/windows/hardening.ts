import type { App, Outside, Page, PermissionAsk } from '../../platform/contract.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { classifyExternal } from './external-address.ts'
import type { WindowRegistry } from './window-registry.ts'

export interface Hardening {
  windowRegistry: WindowRegistry
  isAppUrl: (url: string) => boolean
  openUrl: Outside['openUrl']
}

const log = createLogger('security')

/**
 * Keeps every page, from before it loads anything, to the interface's own addresses. The task browser then sets rules
 * of its own for its tabs, which take the place of these.
 */
export function hardenApp(app: Pick<App, 'on'>, hardening: Hardening): () => void {
  return app.on('page-made', ({ page }) => hardenWebContents(page, hardening))
}

function hardenWebContents(page: Page, { windowRegistry, isAppUrl, openUrl }: Hardening): void {
  /** Returns why not, when the address may not open in the person's browser. */
  const openOutside = (address: string) => {
    const verdict = classifyExternal(address)
    if (!verdict.ok) return verdict.reason
    log.info(MAIN_EVENTS.securityExternalOpened, { host: verdict.host })
    openUrl(verdict.url).catch(() => {}) // A machine without a browser; the shell layer logs it.
    return undefined
  }
  page.setNewWindowRule(url => {
    const reason = openOutside(url)
    if (reason) log.warn(MAIN_EVENTS.securityWindowOpenDenied, { reason, url })
  })
  page.setNavigationRule(({ url, top }) => {
    if (isAppUrl(url)) return true
    const where = top ? { kind: windowRegistry.kindOf(page) ?? null } : { frame: true }
    log.warn(MAIN_EVENTS.securityNavigationBlocked, { url, ...where })
    if (top) openOutside(url)
    return false
  })
  page.profile.setPermissionRule(ask => {
    const granted = isAppUrl(ask.url) && isAllowedPermission(ask)
    if (!granted) {
      log.warn(MAIN_EVENTS.securityPermissionDenied, { permission: ask.permission, url: ask.url })
    }
    return granted
  })
}

/**
 * The interface may use the microphone, and write to the clipboard. It need not read there, where a password may lie:
 * pasting is the person's own doing, and asks for no permission.
 */
function isAllowedPermission({ permission, media }: PermissionAsk): boolean {
  if (permission === 'media') return media.length > 0 && media.every(kind => kind === 'audio')
  return permission === 'clipboard-sanitized-write'
}
