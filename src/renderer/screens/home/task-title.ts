import { BRAND } from '../../../shared/brand.ts'
import { withoutMarkdown } from '../../foundation/format/index.ts'

/** More of the message than a title is ever made from. */
const BEGINNING = 1000
const MAX_TITLE = 56
const CUT_AT = 53
/** An earlier space would leave too little of the title, so the cut then goes through the word. */
const EARLIEST_WORD_BREAK = 32
/** The longest title that the main process takes; only a file's name can reach it. */
const MAX_STORED_TITLE = 200

const COURTESIES = [
  '(?:hi|hello|hey)[,.!]\\s+',
  '(?:please|could you|can you|i need you to|i want you to|help me to|help me)\\s+',
  `${BRAND.name}[, :]\\s*`,
]
const PREFIXES = new RegExp(`^(?:${COURTESIES.join('|')})+`, 'i')

/** How the starters begin, and the shorter heading that stands for each. */
const HEADINGS: readonly [RegExp, string][] = [
  [/^research(?: and cite sources)?\s+(?:on|about)\s+/i, 'Research: '],
  [/^research this and give me a concise, cited answer:\s*/i, 'Research: '],
  [/^write a one-page memo\s+(?:about|from)\s+/i, 'Memo: '],
  [/^create a slide deck\s+(?:about|on)\s+/i, 'Slides: '],
  [/^turn this into a slide deck:?\s*/i, 'Create slides: '],
  [/^make me a spreadsheet\s+(?:of|for)\s+/i, 'Spreadsheet: '],
  [/^summarize everything in (?:this )?folder(?![\w'’-])[:,\s]*(?:and\s+)?/i, 'Summarize folder: '],
  [/^bring in a specialist to help with(?: a task)?:?\s*/i, 'Specialist: '],
  [/^create or improve this in the folder i choose:\s*/i, 'Build: '],
  [/^triage what needs attention in my connected apps:\s*/i, 'Triage: '],
]

/** A short title from a task's first message; the fallback serves when that says nothing. */
export function taskTitleFromPrompt(prompt: string, fallback: string): string {
  const request = withoutMarkdown(prompt.trimStart().slice(0, BEGINNING))
    .replace(/\s+/g, ' ')
    .replace(PREFIXES, '')
  const heading = HEADINGS.find(([beginning]) => beginning.test(request))
  const [sentence = ''] = (heading ? request.replace(...heading) : request).split(/[.!?](?:\s|$)/, 1)
  // The look-behind keeps a long run of dashes in mid-text from being scanned once for each of them.
  const title = sentence.replace(/(?<![:\-–—,;\s])[:\-–—,;\s]+$/, '').trim()
  if (!title) return cut(fallback, MAX_STORED_TITLE)
  return shortened(title.charAt(0).toUpperCase() + title.slice(1))
}

function shortened(title: string): string {
  if (title.length <= MAX_TITLE) return title
  const space = title.lastIndexOf(' ', CUT_AT - 1)
  return `${cut(title, space >= EARLIEST_WORD_BREAK ? space : CUT_AT).trim()}…`
}

/** Never ends in the first half of an emoji. */
const cut = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '')
