import type { DisplayToken } from '../../../shared/tasks/approvals.ts'

/** Control characters of ASCII, and the marks that change the direction of writing: with them one text can pass for another. */
const DECEPTIVE = /\p{Bidi_Control}|[^\P{Cc}\x80-\x9f]/gu

export function escapeForDisplay(value: string): DisplayToken {
  const text = value.replace(DECEPTIVE, character => {
    const hex = character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')
    return `⟨U+${hex}⟩`
  })
  return { text, escaped: text !== value }
}

export const toDisplayTokens = (values: readonly string[]): DisplayToken[] =>
  values.map(value => escapeForDisplay(value))
