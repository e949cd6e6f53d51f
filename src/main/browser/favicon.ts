import type { Page } from '../../platform/contract.ts'

const MAX_FAVICON_BYTES = 65_536
const FAVICON_TIMEOUT_MS = 10_000

/** Fetches a page's icon as a data URL: the interface loads no remote images. Null on any failure. */
export async function loadFavicon(page: Page, url: string): Promise<string | null> {
  const options = { maxBytes: MAX_FAVICON_BYTES, timeoutMs: FAVICON_TIMEOUT_MS, page }
  const response = await page.profile.fetch(url, options).catch(() => null)
  if (!response?.body?.length || response.status < 200 || response.status > 299) return null
  const mediaType = response.type.split(';')[0]?.trim() || 'image/png'
  if (!mediaType.startsWith('image/')) return null
  return `data:${mediaType};base64,${Buffer.from(response.body).toString('base64')}`
}
