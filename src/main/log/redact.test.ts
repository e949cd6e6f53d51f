import { describe, expect, test } from 'vitest'
import { describeBodyWithoutContents, maskSecrets, redact, redactForLog, redactString } from './redact.ts'

const secret = 'Ab1'.repeat(12)

describe('redactString', () => {
  test.each([
    ['provider key', `key sk-ant-${secret} end`, 'key [redacted:provider-key] end'],
    ['other provider key', `sk-${secret}`, '[redacted:provider-key]'],
    ['short word with the prefix', 'sk-short', 'sk-short'],
    ['sealed secret', `v1:${secret}==`, '[redacted:keychain-envelope]'],
    ['bearer header', `Authorization: Bearer ${secret}`, 'Authorization: [redacted:authorization]'],
    ['basic header', 'authorization: Basic dXNlcjpwYXNz', 'authorization: [redacted:authorization]'],
    [
      'printed header',
      "{ authorization: 'Basic dXNlcjpwYXNz' }",
      '{ authorization: [redacted:authorization] }',
    ],
    ['key header', `x-api-key="${secret}"`, 'x-api-key=[redacted:api-key-header]'],
    ['bearer in a text', `with bearer ${secret}.`, 'with [redacted:bearer]'],
    ['cookie', 'Set-Cookie: id=1234; Path=/\nnext', 'Set-Cookie[redacted:cookie]\nnext'],
    ['web token', `eyJ${secret}.${secret}.${secret}`, '[redacted:jwt]'],
    ['web token in a name', `id-eyJ${secret}.eyJ${secret}.${secret}`, 'id-[redacted:jwt]'],
    ['cloud key id', 'ASIAABCDEFGHIJKLMNOP', '[redacted:aws-key-id]'],
    [
      'forge tokens',
      `ghp_${secret} github_pat_${secret} glpat-${secret}`,
      'x x x'.replaceAll('x', '[redacted:forge-token]'),
    ],
  ])('%s', (_name, text, clean) => {
    expect(redactString(text)).toBe(clean)
  })

  test('a text made to look like many tokens does not hold the process up', () => {
    expect(maskSecrets('eyJ-'.repeat(500_000))).toHaveLength(2_000_000)
  })

  test('cuts a long text and says by how much', () => {
    const text = 'a b '.repeat(2250)
    expect(redactString(text)).toBe(`${text.slice(0, 8192)}…[truncated 808 chars]`)
  })
})

describe('redact', () => {
  test('hides what a key names as secret', () => {
    const value = { nextPageToken: `n ${secret}`, author: 'Ada', 'X-Api-Key': 1, list: [{ password: 'x' }] }
    const hidden = '[redacted]'
    expect(redact(value)).toEqual({
      author: hidden,
      nextPageToken: hidden,
      'X-Api-Key': hidden,
      list: [{ password: hidden }],
    })
  })

  test('bounds length, width and depth', () => {
    expect(redact(Array(250).fill(1))).toEqual([...Array(200).fill(1), '[+50 more]'])

    const wide = Object.fromEntries(
      Array.from({ length: 250 }, (_, n) => [`k${String(n).padStart(3, '0')}`, n]),
    )
    const keys = Object.keys(redact(wide) as object)
    expect([keys.length, keys.at(199), keys.at(200)]).toEqual([201, 'k199', '…'])

    let deep: unknown = 'end'
    for (let level = 0; level < 9; level++) deep = [deep]
    expect(JSON.stringify(redact(deep))).toBe('[[[[[[[["[depth-limit]"]]]]]]]]')
  })

  test('survives every kind of value', () => {
    const circle: Record<string, unknown> = {}
    circle.self = circle
    const trap = Object.defineProperty({}, 'x', { enumerable: true, get: () => JSON.parse('') })
    const error = Object.assign(new Error('failed', { cause: 1n }), {
      code: 'E',
      body: secret,
      stack: undefined,
    })
    const values = [circle, trap, new Date(NaN), new Date(0), /a/g, new Uint8Array(3), new Set([1]), error]
    expect(redact([...values, new Map([['token', 1]]), () => 1, Symbol('s'), null])).toEqual([
      { self: '[circular]' },
      { x: '[unreadable]' },
      'Invalid Date',
      '1970-01-01T00:00:00.000Z',
      'a',
      '[bytes:3]',
      [1],
      { name: 'Error', message: 'failed', code: 'E', cause: '1n' },
      { token: '[redacted]' },
      '[function]',
      '[symbol]',
      null,
    ])
    expect(redactForLog(undefined)).toBe('[unserializable]')
  })
})

test('a request body is described by its shape alone', () => {
  expect(describeBodyWithoutContents({ tools: [], model: 'm', messages: ['secret', 2] })).toEqual({
    kind: 'object',
    keys: ['messages', 'model', 'tools'],
    messageCount: 2,
    toolCount: 0,
  })
  expect([null, ['x'], 'text'].map(describeBodyWithoutContents)).toEqual([
    { kind: 'object' },
    { kind: 'array', length: 1 },
    { kind: 'string' },
  ])
})
