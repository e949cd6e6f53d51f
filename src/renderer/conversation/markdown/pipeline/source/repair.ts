import { GROWING_CODE } from './code-patterns.ts'

/** The target of a link whose own has not arrived yet. */
export const INCOMPLETE_LINK_HREF = '#incomplete-link'
const INCOMPLETE_TARGET = `](${INCOMPLETE_LINK_HREF})`

/** Takes the place of each code while the text is repaired, and of itself where the text holds one. */
const STAND_IN = '\ufffc'
const CODE_OR_STAND_IN = new RegExp(`${STAND_IN}|${GROWING_CODE.source}`, GROWING_CODE.flags)

/**
 * Completes or hides the half-written syntax at the end of a growing block, so that the reader sees bold words and
 * link labels instead of flickering marks. The repairs count marks in the raw text: what they get wrong lasts only as
 * long as the stream.
 */
export function repairPartialTokens(source: string): string {
  const trimmed = source.endsWith(' ') && !source.endsWith('  ') ? source.slice(0, -1) : source
  const codes: string[] = []
  let isInFence = false
  const prose = trimmed.replace(CODE_OR_STAND_IN, (code, ...groups) => {
    const { unclosed, run, arrived } = groups.at(-1)
    isInFence = unclosed !== undefined
    codes.push(arrived === undefined ? code : code + run.slice(arrived.length))
    return STAND_IN
  })
  if (isInFence) return source

  const text = applyAll([tableHead, comparisonOperators, htmlTags, setextHeadings, links], prose)
  const repaired = text.endsWith(INCOMPLETE_TARGET) ? text : closeMarks(text)
  // Repairs cut and append only, so the codes that are left are still the first, in their order.
  let restored = 0
  return repaired.replaceAll(STAND_IN, () => codes[restored++] ?? '')
}

type Repair = (text: string) => string

const applyAll = (repairs: Repair[], text: string) =>
  repairs.reduce((repaired, repair) => repair(repaired), text)
const isOpen = (text: string, mark: RegExp) => (text.match(mark)?.length ?? 0) % 2 === 1

/** Until the line of dashes below it is complete, the head of a table would be text full of bars. */
function tableHead(text: string): string {
  const lines = text.split('\n')
  const at = lines.findLastIndex(line => /[^\s|:-]/.test(line))
  const [before, head, dashes] = [lines[at - 1], lines[at], lines[at + 1]]
  if (!head?.startsWith('|') || before?.startsWith('|') || cellsIn(dashes) >= cellsIn(head)) return text
  return lines.slice(0, at).join('\n')
}

const cellsIn = (row = '') => row.split('|').filter(cell => cell.trim()).length

// Each pattern begins with its mark and looks behind afterwards: the engine can then skip from mark to mark.
const comparisonOperators: Repair = text => text.replace(/<(?![a-z/!])/gi, '\\<')

function htmlTags(text: string): string {
  const tail = text.lastIndexOf('>') + 1
  const unfinished = text.slice(tail).search(/<[a-z/]/i)
  return unfinished < 0 ? text : text.slice(0, tail + unfinished).trimEnd()
}

/** The first dash of a list would turn the line above it into a heading. */
function setextHeadings(text: string): string {
  const lastLine = text.slice(text.lastIndexOf('\n') + 1)
  return ['-', '--', '=', '=='].includes(lastLine) ? `${text}\u200b` : text
}

function links(text: string): string {
  const labels = labelsOfOpenTargets(text)
  for (const { from, before } of labels) {
    const image = before.indexOf('![')
    if (image >= 0) return text.slice(0, from + image)
  }
  const link = labels.find(({ before }) => before.includes('['))
  if (link) return text.slice(0, link.from + link.before.length) + INCOMPLETE_TARGET
  const openLabel = text.indexOf('[', text.lastIndexOf(']') + 1)
  return openLabel < 0 ? text : text.slice(0, openLabel)
}

/** For each "](" that no ")" follows, the text back to the previous "]": its label must begin in there. */
function labelsOfOpenTargets(text: string): { from: number; before: string }[] {
  const labels = []
  for (let at = text.indexOf('](', text.lastIndexOf(')') + 1); at >= 0; at = text.indexOf('](', at + 1)) {
    const from = text.lastIndexOf(']', at - 1) + 1
    labels.push({ from, before: text.slice(from, at) })
  }
  return labels
}

function closeMarks(text: string): string {
  const written = text.trimEnd()
  return applyAll(CLOSING_REPAIRS, written) + text.slice(written.length)
}

const closing =
  (mark: string, pattern: RegExp): Repair =>
  text =>
    isOpen(text, pattern) ? text + mark : text

const boldItalic = closing('***', /\*\*\*/g)
const bold = closing('**', /\*\*/g)
const italicDoubleUnderscore = closing('__', /__/g)
const italicSingleAsterisk = closing('*', /\*(?<!\*\*)(?!\*)/g)
const italicSingleUnderscore = closing('_', /_(?<!__)(?!_)/g)
const strikethrough = closing('~~', /~~/g)

function displayMath(text: string): string {
  if (!isOpen(text, /\$\$/g)) return text
  return text + (text.includes('\n') ? '\n$$' : '$$')
}

/** In the order in which they run: each one counts the marks that those before it have appended. */
const CLOSING_REPAIRS = [
  boldItalic,
  bold,
  italicDoubleUnderscore,
  italicSingleAsterisk,
  italicSingleUnderscore,
  strikethrough,
  displayMath,
]
