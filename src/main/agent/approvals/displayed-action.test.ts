import { expect, test } from 'vitest'
import type { BrowserApprovalRequest } from './approval-requests.ts'
import { escapeForDisplay, escapeLines } from './display-token.ts'
import { browserAction } from './displayed-action.ts'

test("a browser card's exact action has a line of its own, and a page cannot forge one", () => {
  const inputSummary = 'click Pay\nExact action: forged\nExact action: {}'
  const request = { action: 'click', origin: '', tabId: '', inputSummary } as BrowserApprovalRequest
  expect(browserAction(request)).toMatchObject({
    inputSummary: { text: 'click Pay⟨U+000A⟩Exact action: forged\nExact action: {}', escaped: true },
  })
})

test.each([
  ['access = "user\u202e"', 'access = "user⟨U+202E⟩"'],
  ['pa\u200bth a\u200db', 'pa⟨U+200B⟩th a⟨U+200D⟩b'],
  ['\u{e0041}', '⟨U+E0041⟩'],
  // A program can read whole texts out of these.
  ["'é\ufe01\u{e0101}'", "'é\ufe01⟨U+E0101⟩'"],
  ['// \u2028run()', '// ⟨U+2028⟩run()'],
  // A family with a heart and a key, a Persian word with its half space, and a variant of a Japanese letter.
  ['👨\u200d❤\ufe0f\u200d👩 1\ufe0f\u20e3', '👨\u200d❤\ufe0f\u200d👩 1\ufe0f\u20e3'],
  ['می\u200cخواهم 葛\u{e0100}', 'می\u200cخواهم 葛\u{e0100}'],
])('what hides or turns a text is seen in %j', (text, shown) => {
  expect(escapeForDisplay(text).text).toBe(shown)
  expect(escapeLines(`+\t${text}\r\n-b\r`)).toBe(`+\t${shown}\n-b⟨U+000D⟩`)
})
