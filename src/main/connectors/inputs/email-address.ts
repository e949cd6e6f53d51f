import { domainToASCII } from 'node:url'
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

/**
 * Refuses the first address that is more than one plain address, where `advice` follows, or whose domain could pass for
 * another on the approval card.
 */
export function assertPlainAddresses(addresses: readonly string[], advice = ''): void {
  for (const address of addresses) {
    if (!PLAIN_ADDRESS.test(address)) throw refusal(`"${address}" is not a plain email address. ${advice}`)
    const [name, domain = ''] = address.split('@')
    if (mixesAlphabets(domain)) {
      const plain = `${name}@${domainToASCII(domain)}`
      throw refusal(`The domain of "${address}" mixes alphabets. If it is meant, write ${plain}.`)
    }
  }
}

/**
 * Letters of other alphabets can look like Latin ones, as the Cyrillic "а" does. The accented ones of European languages
 * cannot, and may stand beside them.
 */
const mixesAlphabets = (domain: string): boolean => /[a-z]/i.test(domain) && /[^\0-\u017f]/.test(domain)

const refusal = (reason: string) => new ConnectorError('INVALID_RECIPIENT', reason.trimEnd())
