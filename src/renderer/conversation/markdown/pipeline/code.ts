const FENCE = '(?:```|~~~)'
const LIST_AND_QUOTE_MARKS = '(?:[ \\t>]|(?:[-*+]|\\d{1,9}[.)])[ \\t])*'
const OPENING_FENCE = `(?=${FENCE})(?<=^${LIST_AND_QUOTE_MARKS})(?<fence>\`{3,}(?=[^\`\\n]*$)|~{3,}(?!~))`
/** One with a language, as in code within code, closes nothing for the parser. But the text is split into blocks there. */
const CLOSING_FENCE = `^[ \\t>]*\\k<fence>(?:[\`~]*[ \\t]*$|.*?(?=\\n[ \\t>]*(?:\\n|${FENCE})))`
const FENCED = `${OPENING_FENCE}.*?(?:${CLOSING_FENCE}|(?<unclosed>(?!.)))`

/** A blank line, heading, item, row of a table or fence. No code between backticks goes on beyond the line before it. */
const NEXT_BLOCK = `[ \\t>]*(?:\\n|[-*+#|]|\\d{1,9}[.)][ \\t]|${FENCE})`
const OPENING_RUN = '(?<run>`+)(?=[^`])'
const CLOSING_RUN = '\\k<run>(?!`)'

/** Matches escaped characters and unpaired backticks too, so that no code begins within them. */
const codeUpTo = (end: string) =>
  new RegExp(
    `\\\\[^\\n]|${FENCED}|${OPENING_RUN}(?:[^\\n]|\\n(?!${NEXT_BLOCK}))*?(?<!\`)(?:${end})|\`+`,
    'gms',
  )

/** Matches all code of a text, fenced or between backticks. */
export const CODE = codeUpTo(CLOSING_RUN)
/** The last code of a growing text may lack some of its closing backticks. `arrived` holds those that it has. */
export const GROWING_CODE = codeUpTo(`${CLOSING_RUN}|(?<arrived>\`*)(?!.)`)
