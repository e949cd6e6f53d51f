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
  // A family, and a Persian word with its half space.
  ['👨\u200d👩 می\u200cخواهم', '👨\u200d👩 می\u200cخواهم'],
])('what hides or turns a text is seen in %j', (text, shown) => {
  expect(escapeForDisplay(text).text).toBe(shown)
  expect(escapeLines(`+\t${text}\r\n-b\r`)).toBe(`+\t${shown}\n-b⟨U+000D⟩`)
})
