import { BRAND } from '../../../../shared/brand.ts'

const ALLOWED_SCHEMES = ['http:', 'https:', 'mailto:', 'tel:', `${BRAND.urlScheme}:`]
const SAFE_IMAGE_DATA = /^data:image\/(?:png|jpeg|jpg|gif|webp|avif|bmp);base64,[a-z0-9+/=\s]*$/i
/** Controls, and the invisible characters with which one scheme can pass for another. */
const CONTROL = /[\p{Cc}\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/gu

export const HAS_SCHEME = /^[a-z][a-z0-9+.-]*:/i

/** The base only decides whether a relative address parses and which scheme it gets; nothing is fetched from it. */
export function defaultOriginFor(cwd = ''): string {
  return `http://workspace.invalid${encodeURI(cwd.endsWith('/') ? cwd : `${cwd}/`)}`
}

/** The address as written but for invisible characters, or nothing if the page must not hold it. */
export function safeUrl(written: string, base: string, isImageSource: boolean): string | undefined {
  const url = written.replace(CONTROL, '').trim()
  return isAllowedUrl(url, base, isImageSource) ? url : undefined
}

function isAllowedUrl(url: string, base: string, isImageSource: boolean): boolean {
  if (!url) return false
  if (url.startsWith('#')) return true
  if (/^data:/i.test(url)) return isImageSource && SAFE_IMAGE_DATA.test(url)
  return URL.canParse(url, base) && ALLOWED_SCHEMES.includes(new URL(url, base).protocol)
}

/** The path of a "file://" address; nothing if it cannot be decoded. */
export function pathOfFileUrl(url: string): string | undefined {
  try {
    return decodeURIComponent(url.slice('file://'.length))
  } catch {
    return undefined // A stray "%".
  }
}

/** Writes a link to a file as a path that the sanitiser cannot take for an address with a scheme. */
export function normalizeLinkUrl(url: string): string {
  if (url.startsWith('file://')) return pathOfFileUrl(url) || url
  const isBareRelative = url !== '' && !/^(?:#|\.{0,2}\/)/.test(url) && !HAS_SCHEME.test(url)
  return isBareRelative ? `./${url}` : url
}
