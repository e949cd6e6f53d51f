import type { Sender } from '../../platform/contract.ts'
import type { SenderKind, WindowRegistry } from './window-registry.ts'

export type SenderVerdict =
  | { ok: true; frameUrl: string }
  | { ok: false; reason: 'untrusted-webcontents' | 'kind-mismatch' | 'no-frame' | 'subframe' | 'bad-origin' }

/** The check that a message has to pass before anybody reads it. */
export type ValidateSender = (sender: Sender, expected: SenderKind) => SenderVerdict

/** Only the interface itself is served: a page of ours, its top frame, at our own address. */
export function createSenderValidator(
  windowRegistry: WindowRegistry,
  isAppUrl: (url: string) => boolean,
): ValidateSender {
  return ({ page, frame }, expected) => {
    const kind = windowRegistry.senderKindOf(page)
    if (!kind) return { ok: false, reason: 'untrusted-webcontents' }
    if (kind !== expected) return { ok: false, reason: 'kind-mismatch' }
    if (!frame) return { ok: false, reason: 'no-frame' }
    if (!frame.top) return { ok: false, reason: 'subframe' }
    if (!isAppUrl(frame.url)) return { ok: false, reason: 'bad-origin' }
    return { ok: true, frameUrl: frame.url }
  }
}
