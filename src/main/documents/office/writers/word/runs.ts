import {
  ExternalHyperlink,
  type IParagraphOptions,
  type IRunOptions,
  Paragraph,
  type ParagraphChild,
  TextRun,
  UnderlineType,
} from 'docx'
import { ACCENT_COLOR } from '../house-style.ts'
import { isRightToLeft } from '../right-to-left.ts'

/** An address up to the next white space, but for the punctuation with which the sentence goes on. */
const URL_PATTERN = /(https?:\/\/(?=\S)(?:\S*[^\s.,;:!?)'"\]])?)/

const LINK_RUN = { color: ACCENT_COLOR, underline: { type: UnderlineType.SINGLE } }

type Look = Pick<IRunOptions, 'bold' | 'color' | 'size' | 'rightToLeft'>

/** One paragraph: line feeds become line breaks, and addresses become links. */
export function paragraph(text: string, options: IParagraphOptions = {}, look: Look = {}): Paragraph {
  if (!isRightToLeft(text)) return new Paragraph({ ...options, children: runs(text, look) })
  const children = runs(text, { ...look, rightToLeft: true })
  return new Paragraph({ ...options, bidirectional: true, children })
}

function runs(text: string, look: Look): ParagraphChild[] {
  return text.split('\n').flatMap((line, lineIndex) =>
    splitUrls(line).map(({ text, isLink }, index) => {
      const run = { ...look, text, break: lineIndex > 0 && index === 0 ? 1 : undefined }
      if (!isLink) return new TextRun(run)
      return new ExternalHyperlink({ link: text, children: [new TextRun({ ...run, ...LINK_RUN })] })
    }),
  )
}

/**
 * An empty line is one empty piece, which carries its line break. What only looks like an address, such as
 * "http://host:PORT", stays text: a link's target has to be a URI, and strict readers refuse the whole file otherwise.
 */
function splitUrls(line: string): { text: string; isLink: boolean }[] {
  const pieces = line
    .split(URL_PATTERN)
    .map((text, index) => ({ text, isLink: index % 2 === 1 && URL.canParse(text) }))
  return line ? pieces.filter(({ text }) => text) : pieces
}
