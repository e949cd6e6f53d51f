const OPENING_FENCE = '(?=```|~~~)(?<=^[ \\t>*+\\d.)-]*)(?<fence>`{3,}(?=[^`\\n]*$)|~{3,})'
/** As in `split-blocks.ts`, any fence that is long enough closes one, at any depth and with any words behind it. */
const FENCED = `${OPENING_FENCE}.*?(?:^[ \\t>]*\\k<fence>[^\\n]*|(?<unclosed>(?!.)))`

/** Such code may go on in the next line, but not beyond a blank line, heading, item, row of a table or fence. */
const OPENED_BY_BACKTICKS = '(?<run>`+)(?=[^`])(?:[^\\n]|\\n(?![ \\t>]*[-*+#|`~\\d\\n]))*?(?<!`)'
const CLOSING_RUN = '\\k<run>(?!`)'

/** Matches escaped characters and unpaired backticks too, so that no code begins within them. */
const codeUpTo = (end: string) =>
  new RegExp(`\\\\[^\\n]|${FENCED}|${OPENED_BY_BACKTICKS}(?:${end})|\`+`, 'gms')

/** Matches all code of a text, fenced or between backticks. */
export const CODE = codeUpTo(CLOSING_RUN)
/** The last code of a growing text may lack some of its closing backticks. `arrived` holds those that it has. */
export const GROWING_CODE = codeUpTo(`${CLOSING_RUN}|(?<arrived>\`*)(?!.)`)
