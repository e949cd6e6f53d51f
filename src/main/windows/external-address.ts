import { EXTERNAL_HOST_ALLOWLIST } from '../../shared/brand.ts'

type Verdict =
  | { ok: true; url: string; host: string }
  | { ok: false; reason: 'unparseable' | 'not-http' | 'host-not-allowed' }

/** Whether a link of the interface may open in the person's own browser. */
export function classifyExternal(text: string): Verdict {
  if (!URL.canParse(text)) return { ok: false, reason: 'unparseable' }
  const { protocol, hostname: host, href: url } = new URL(text)
  if (protocol !== 'https:' && protocol !== 'http:') return { ok: false, reason: 'not-http' }
  if (!EXTERNAL_HOST_ALLOWLIST.includes(host)) return { ok: false, reason: 'host-not-allowed' }
  return { ok: true, url, host }
}
