import type { BrowserTabState } from '../../../shared/browser.ts'

/** An address as the address bar shows it: the host stands out, the rest is dimmed. */
export function splitAddress(url: string): { secure: boolean; host: string; rest: string } {
  if (!URL.canParse(url)) return { secure: false, host: url, rest: '' }
  const { protocol, host, pathname, search, hash } = new URL(url)
  return { secure: protocol === 'https:', host, rest: (pathname === '/' ? '' : pathname) + search + hash }
}

const hostnameOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : '')

export const tabLabel = ({ title, url }: Pick<BrowserTabState, 'title' | 'url'>): string =>
  title || hostnameOf(url) || 'New tab'

/** Whether the address may be opened is for the main process to say. */
export function withScheme(typed: string): string {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(typed)) return typed
  // A server on this machine seldom has a certificate.
  const isLocal = /^(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i.test(typed)
  return `${isLocal ? 'http' : 'https'}://${typed}`
}
