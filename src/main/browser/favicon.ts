import type { Profile } from '../../platform/contract.ts'

const MAX_FAVICON_BYTES = 65_536
const FAVICON_TIMEOUT_MS = 10_000

/** Fetches an icon with the task's cookies, as a data URL: the interface loads no remote images. Null on any failure. */
export async function loadFavicon(profile: Profile, url: string): Promise<string | null> {
  const limits = { maxBytes: MAX_FAVICON_BYTES, timeoutMs: FAVICON_TIMEOUT_MS }
  const response = await profile.fetch(url, limits).catch(() => null)
  if (!response?.body?.length || response.status < 200 || response.status > 299) return null
  const mediaType = response.type.split(';')[0]?.trim() || 'image/png'
  if (!mediaType.startsWith('image/')) return null
  return `data:${mediaType};base64,${Buffer.from(response.body).toString('base64')}`
}
