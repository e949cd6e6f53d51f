import { expect, test } from 'vitest'
import { canonicalJson } from './canonical-json.ts'

test.each([
  [{ b: 1, a: undefined, c: null }, '{"b":1,"c":null}'],
  [{ '\u{1f600}': 1, '\ufb33': 2, a: [] }, '{"a":[],"\u{1f600}":1,"\ufb33":2}'],
  [
    [1e21, -0, 1e20, 0.1 + 0.2, Number.NaN, undefined, 12n],
    '[1e+21,0,100000000000000000000,0.30000000000000004,null,null,"12"]',
  ],
  ['"\\/\b\t\n\f\r\u001b\u007fé', '"\\"\\\\/\\b\\t\\n\\f\\r\\u001b\u007fé"'],
])('one value has one text', (value, text) => {
  expect(canonicalJson(value)).toBe(text)
})
