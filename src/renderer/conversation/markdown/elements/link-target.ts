/*
 * Sorts the address of a link by what should open it: a web url, a file, a route of the app, or
 * `other`. The order of the checks matters, as the last one takes whatever has no scheme for a
 * file path.
 */
import { BRAND } from '../../../../shared/brand.ts'
import { HAS_SCHEME, pathOfFileUrl } from '../pipeline/safe-urls.ts'

export type LinkTarget =
  { kind: 'url'; url: string } | { kind: 'file' | 'app'; path: string } | { kind: 'other' }

const APP_SCHEME_PREFIX = `${BRAND.urlScheme}://`
const DRIVE_LETTER_PATH = /^[a-z]:[/\\]/i

export function resolveLinkTarget(href: string | undefined): LinkTarget {
  if (!href || href.startsWith('#')) return { kind: 'other' }
  if (href.startsWith('//')) return { kind: 'url', url: `https:${href}` }
  if (href.startsWith('file://')) {
    const path = pathOfFileUrl(href)
    return path === undefined ? { kind: 'other' } : { kind: 'file', path }
  }
  if (href.startsWith(APP_SCHEME_PREFIX))
    return { kind: 'app', path: `/${href.slice(APP_SCHEME_PREFIX.length)}` }
  if (/^https?:/i.test(href)) return { kind: 'url', url: href }
  // A drive letter, as in `C:\a`, looks like a scheme, so it is tested apart to keep such a path a
  // file.
  return HAS_SCHEME.test(href) && !DRIVE_LETTER_PATH.test(href)
    ? { kind: 'other' }
    : { kind: 'file', path: href }
}

/** Without query, fragment, line and column. */
export const normalizeFilePath = (path: string): string =>
  path.replace(/[?#].*/s, '').replace(/:\d+(?::\d+)?$/, '')
