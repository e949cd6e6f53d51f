import * as z from 'zod'
import { ConnectorError } from '../connector-error.ts'
import { text } from './fields.ts'

/**
 * None of the characters that mean something in a mail header. With comments or groups an address could look like
 * one recipient on the approval card and go to another: "eve@evil.example(.example.com)".
 */
const WORD = String.raw`[^\s\p{Cc}@<>,;"():[\]\\.]`
const PLAIN_ADDRESS = new RegExp(`^(?:${WORD}|\\.)+@${WORD}+(?:\\.${WORD}+)+$`, 'u')

export const RECIPIENTS = z.array(text(3, 254)).max(20)

/** Refuses the first address that is more than one plain address; `advice` follows the refusal. */
export function assertPlainAddresses(addresses: readonly string[], advice = ''): void {
  const bad = addresses.find(address => !PLAIN_ADDRESS.test(address))
  if (bad === undefined) return
  throw new ConnectorError('INVALID_RECIPIENT', `"${bad}" is not a plain email address. ${advice}`.trimEnd())
}
