import type { DisplayToken } from '../../../shared/tasks/approvals.ts'

/**
 * With these one text can pass for another: the control characters of ASCII, the marks that change the direction of
 * writing, and what takes no room. Joiners have their use between letters of some scripts and between emoji.
 */
const DECEPTIVE = new RegExp(
  [
    String.raw`\p{Bidi_Control}`,
    String.raw`[^\P{Cc}\x80-\x9f]`,
    String.raw`[\u00ad\u115f\u1160\u180e\u200b\u2060-\u2064\u3164\ufeff\uffa0\ufff9-\ufffb\u{e0000}-\u{e007f}]`,
    String.raw`(?<![^\0-\x7f])[\u200c\u200d]|[\u200c\u200d](?![^\0-\x7f])`,
  ].join('|'),
  'gu',
)

export function escapeForDisplay(value: string): DisplayToken {
  const text = withVisibleMarks(value)
  return { text, escaped: text !== value }
}

/** For a text of several lines, which keeps its line breaks and tabs. */
export const escapeLines = (value: string): string =>
  value.replaceAll('\r\n', '\n').replace(/[^\n\t]+/g, withVisibleMarks)

const withVisibleMarks = (value: string): string =>
  value.replace(DECEPTIVE, character => {
    const hex = (character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0')
    return `⟨U+${hex}⟩`
  })

export const toDisplayTokens = (values: readonly string[]): DisplayToken[] =>
  values.map(value => escapeForDisplay(value))
