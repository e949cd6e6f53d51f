/*
 * Checks the line decoder from two sides. `decodeLine` is given single texts and must name the
 * code, the message and, where there is one, the integer id of each refusal. `NdjsonDecoder` is
 * fed bytes in chosen pieces, and `outcomes` shrinks its results to one list per piece, so a test
 * shows which push gave which result.
 */
import { expect, test } from 'vitest'
import { decodeLine, encodeFrame, NdjsonDecoder } from './ndjson.ts'

const refusals: [line: string, code: number, message: string, id?: number][] = [
  ['{"jsonrpc"', -32700, 'not valid JSON'],
  ['[]', -32600, 'frame is not an object'],
  ['null', -32600, 'frame is not an object'],
  ['{"jsonrpc":"1.0","id":7,"method":"x"}', -32600, 'missing or wrong "jsonrpc" version', 7],
  ['{"jsonrpc":"1.0","id":"7","method":"x"}', -32600, 'missing or wrong "jsonrpc" version'],
  [
    '{"jsonrpc":"2.0","id":7,"method":""}',
    -32600,
    'frame is neither a request, a notification, nor a response',
    7,
  ],
  ['{"jsonrpc":"2.0","id":1.5,"result":1}', -32600, 'response frame without an integer id'],
]

test.each(refusals)('%s is refused', (line, code, message, id) => {
  const result = decodeLine(line, line.length)
  expect(result).toEqual({ ok: false, code, message, rawBytes: line.length, ...(id && { id }) })
})

test.each([
  { jsonrpc: '2.0', id: 'text', method: 'thread/read' },
  { jsonrpc: '2.0', method: 'initialized', params: {} },
  { jsonrpc: '2.0', id: 1, result: null },
] as const)('%j passes as it is', frame => {
  expect(new NdjsonDecoder().push(Buffer.from(encodeFrame(frame)))).toEqual([{ ok: true, frame }])
})

/** What comes of pieces fed one after the other, with a limit of 40 bytes. */
const outcomes = (...pieces: (string | Buffer)[]) => {
  const decoder = new NdjsonDecoder(40)
  return pieces.map(piece =>
    decoder.push(Buffer.from(piece)).map(result => (result.ok ? 'frame' : result.message)),
  )
}
/**
 * The accented letter takes two bytes in UTF-8, so this frame has 31 characters but 32 bytes,
 * still under the limit of 40.
 */
const FRAME = '{"jsonrpc":"2.0","method":"mé"}'
const EXACTLY_40 = `{"jsonrpc":"2.0","method":"${'x'.repeat(11)}"}`

test('lines are found however the bytes are cut', () => {
  const bytes = Buffer.from(`${FRAME}\n`)
  // Index 28 holds the first byte of the letter, so the cut at 29 parts its two bytes. Decoding
  // each piece to text by itself would spoil the letter.
  const insideLetter = bytes.indexOf(0xc3) + 1
  expect(outcomes(bytes.subarray(0, insideLetter), bytes.subarray(insideLetter))).toEqual([[], ['frame']])
  expect(outcomes(`\n\r\n${FRAME}\r\n${FRAME}\n`)).toEqual([['frame', 'frame']])
})

test('an oversized line is refused once, and the next one is read', () => {
  expect(outcomes(`${EXACTLY_40}\n`)).toEqual([['frame']])
  expect(outcomes(`${EXACTLY_40} \n${FRAME}\n`)).toEqual([['frame exceeds 40 bytes', 'frame']])
  const discarding = 'frame exceeds 40 bytes; discarding to next newline'
  // The first piece passes the limit at 41 bytes with no line feed in sight. The `{}` still
  // belongs to that line, so it gives no refusal of its own.
  expect(outcomes(`${EXACTLY_40} `, 'x'.repeat(50), `{}\n${FRAME}\n`)).toEqual([[discarding], [], ['frame']])
})
