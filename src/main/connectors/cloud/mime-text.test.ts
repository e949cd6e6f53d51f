/*
 * Checks which words of a mail are read and in what order, using hand-built part trees in place of
 * real mails. Small builders encode each text as base64url, the form that textOfMessage decodes,
 * and the table pairs a tree with the exact text expected.
 */
import { expect, test } from 'vitest'
import { textOfMessage } from './mime-text.ts'

const part = (mimeType: string, text: string) => ({
  mimeType,
  body: { data: Buffer.from(text).toString('base64url') },
})
const plain = (text: string) => part('text/plain', text)
const html = (text: string) => part('text/html', text)
const multipart = (kind: string, ...parts: object[]) => ({ mimeType: `multipart/${kind}`, parts })
const attached = (...parts: object[]) => ({ mimeType: 'message/rfc822', parts })

// In the second mail the plain form is blank after trimming, so the HTML form is read instead.
test.each<[string, object, string]>([
  [
    'a mail from a phone, with a photo between its texts',
    multipart('mixed', plain('Before'), part('image/jpeg', 'not words'), plain('After')),
    'Before\n\nAfter',
  ],
  [
    'a mailing list, with its footer below an HTML mail',
    multipart(
      'mixed',
      multipart('alternative', plain('\r\n '), multipart('related', html('<p>Hello'))),
      plain('Footer'),
    ),
    'Hello\n\nFooter',
  ],
  ['forms of one text', multipart('alternative', html('<b>Hi'), plain('Hi'), html('Hi!')), 'Hi'],
  [
    'a warning, with the fraud attached',
    multipart('mixed', html('Do not pay this one'), attached(plain('Pay today'))),
    'Do not pay this one\n\nAttached mail:\n\nPay today',
  ],
])('all words of a message are read, and each once: %s', (_, message, text) => {
  expect(textOfMessage(message)).toBe(text)
})
