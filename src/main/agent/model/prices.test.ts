/*
 * Fixes the arithmetic of costs in whole micro-dollars: what a finished request cost, what is set
 * aside before one is sent, and how an amount reads. The reservation tests build bodies whose size
 * in bytes is far from their cost, namely pictures, PDFs and old tool results.
 */
import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import { estimateMicroUsd, formatMicroUsd, reserveMicroUsd } from './prices.ts'

test('each part of a cost is rounded up, and cache writes of unknown lifetime are the dear ones', () => {
  const usage = {
    inputTokens: 1000,
    outputTokens: 500,
    cacheReadInputTokens: 20_000,
    cacheCreationInputTokens: 3000,
    cacheCreation5mInputTokens: 2000,
  }
  // 5000 for input, 12,500 for output, 12,500 for the five-minute writes, 10,000 for the 1000
  // writes left over at the one-hour rate, and 10,000 for cache reads.
  expect(estimateMicroUsd('claude-opus-5', usage)).toBe(50_000)
  expect(estimateMicroUsd('a model of tomorrow', usage)).toBe(50_000)
  expect(estimateMicroUsd('claude-haiku-4-5', { ...EMPTY_USAGE, cacheReadInputTokens: 1 })).toBe(1)
  expect(estimateMicroUsd('claude-haiku-4-5-20251001', usage)).toBe(10_000)
  // Fewer writes in all than in their parts are no credit.
  const odd = { ...EMPTY_USAGE, cacheCreationInputTokens: 1, cacheCreation1hInputTokens: 100 }
  // One write less the 100 stated ones would be -99, which counts as zero, so only 100 tokens at
  // 10 remain.
  expect(estimateMicroUsd('claude-opus-5', odd)).toBe(1000)
})

test('a request reserves all its output and its input at the dearest rate', () => {
  const body = { model: 'claude-sonnet-5', max_tokens: 32_000, text: '' }
  // Makes the JSON 3000 characters long but 3001 bytes, since é takes two. The expected 6006 is
  // 1001 tokens at 6, a third of those bytes rounded up, so counting characters would give 6000.
  body.text = `é${'e'.repeat(2999 - JSON.stringify(body).length)}`
  expect(reserveMicroUsd(body)).toBe(480_000 + 6006)
})

test('a picture reserves what its size can cost at most, and a PDF what its pages do, however many bytes they have', () => {
  const cost = (media_type: string, bytes: Buffer) =>
    reserveMicroUsd({
      model: 'claude-opus-5',
      max_tokens: 0,
      source: { type: 'base64', media_type, data: bytes.toString('base64') },
    })
  expect(cost('image/jpeg', Buffer.alloc(1_000_000))).toBeLessThan(40_000)
  const [tree, page, padding] = [
    '<</Type /Pages /Count 3>>',
    '<</Type/Page/Parent 1 0 R>>',
    ' '.repeat(99_999),
  ]
  const plain = Buffer.from(`%PDF-1.4\n${tree}${page}${page}${page}${padding}`)
  // The same three pages inside a compressed object stream, where a search of the raw bytes does
  // not find them.
  const packed = Buffer.concat([
    Buffer.from('%PDF-1.5\n<</Type/ObjStm/N 4/First 20/Filter/FlateDecode>>stream\r\n'),
    deflateSync(tree + page + page + page),
    Buffer.from(`\r\nendstream ${padding}`),
  ])
  for (const pdf of [plain, packed]) expect(cost('application/pdf', pdf)).toBeLessThan(100_000)
  // The two files differ in length, so equal costs show that the pages decide and not the bytes.
  expect(cost('application/pdf', packed)).toBe(cost('application/pdf', plain))
  expect(cost('application/pdf', plain)).toBeGreaterThan(90_000)
})

test('a long task reserves nothing for old tool results, which the provider leaves out', () => {
  const result = (bytes: number) => ({ type: 'tool_result', content: 'x'.repeat(bytes) })
  const cost = (...sizes: number[]) =>
    reserveMicroUsd({
      model: 'claude-opus-5',
      max_tokens: 0,
      messages: sizes.map(bytes => ({ role: 'user', content: [result(bytes)] })),
    })
  expect(cost(...Array(100).fill(30_000))).toBe(1_000_000)
  // The three large results alone are 900,000 bytes, or 300,000 tokens at three bytes each, so the
  // latest ones still count in full.
  expect(cost(30_000, 300_000, 300_000, 300_000)).toBeGreaterThan(3_000_000)
})

test.each([
  [0, '$0.00'],
  [5000, '$0.0050'],
  [10_000, '$0.01'],
  [1_234_567, '$1.23'],
])('%i micro-dollars read %s', (microUsd, text) => expect(formatMicroUsd(microUsd)).toBe(text))
