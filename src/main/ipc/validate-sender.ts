import type { Page, Sender } from '../../platform/contract.ts'

export type SenderVerdict =
  | { ok: true; frameUrl: string }
  | { ok: false; reason: 'untrusted-webcontents' | 'no-frame' | 'subframe' | 'bad-origin' }

export interface TrustedSenders {
  isAppPage: (page: Page) => boolean
  /** Where the interface is served from. */
  origin: string
}

/** Only the interface itself is served: one of our pages, its top frame, at our own address. */
export function validateSender(
  { page, frame }: Sender,
  { isAppPage, origin }: TrustedSenders,
): SenderVerdict {
  if (!isAppPage(page)) return { ok: false, reason: 'untrusted-webcontents' }
  if (!frame) return { ok: false, reason: 'no-frame' }
  if (!frame.top) return { ok: false, reason: 'subframe' }
  if (!`${frame.url}/`.startsWith(`${origin}/`)) return { ok: false, reason: 'bad-origin' }
  return { ok: true, frameUrl: frame.url }
}
