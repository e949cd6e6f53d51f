/** What is no word at the start of a line: of a heading, a quotation, a list or a table. */
const LINE_MARKS = /^[ \t]*(?:#{1,6}[ \t]|[>|]|(?:[-*+]|\d{1,9}[.)])[ \t])[ \t]*/gm
const CODE_FENCES = /```\w*/g
const TABLE_RULES = /^[\s|:-]+$/gm
const LINKS = /!?\[([^\]\n]*)\]\([^)\s]*\)?/g
/** Both ends of what is bold, slanted, struck or code. */
const PAIRS = /(?<![\w*])(\*{1,3}|_{1,3}|~~|`+)(?=\S)(.+?)(?<=\S)\1(?![\w*])/g
/** An excerpt can begin or end within what is marked. */
const LONE_MARKS = /\*\*|`/g

/** The words of a message or of an excerpt from one, without the marks of its Markdown. */
export function withoutMarkdown(text: string): string {
  return text
    .replace(CODE_FENCES, '')
    .replace(TABLE_RULES, '')
    .replace(LINE_MARKS, '')
    .replace(LINKS, '$1')
    .replace(PAIRS, '$2')
    .replace(LONE_MARKS, '')
    .trim()
}
