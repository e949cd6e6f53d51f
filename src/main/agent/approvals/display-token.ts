import type { DisplayToken } from '../../../shared/tasks/approvals.ts'

const UNSEEN = String.raw`\p{Default_Ignorable_Code_Point}`
const LETTER_OR_SIGN = String.raw`(?!${UNSEEN})[^\0-\x7f]`

/** The joiners and variation selectors that some scripts and emoji need: one at a time, and not beside ASCII. */
const USEFUL = [
  String.raw`(?<=[^\0-\x7f])[\u200c\u200d](?=${LETTER_OR_SIGN})`,
  String.raw`(?<=${LETTER_OR_SIGN})[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]`,
  String.raw`\ufe0f\u20e3`,
].join('|')

/**
 * With these one text can pass for another: the control characters of ASCII, the marks that change the direction of
 * writing, the line separators of Unicode, and all other invisible characters.
 */
const DECEPTIVE = new RegExp(
  [
    String.raw`\p{Bidi_Control}`,
    String.raw`[^\P{Cc}\x80-\x9f]`,
    String.raw`[\u2028\u2029\u2800\ufff9-\ufffb]`,
    `(?=${UNSEEN})(?!${USEFUL}).`,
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
