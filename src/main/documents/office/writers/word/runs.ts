import { ExternalHyperlink, type IRunOptions, type ParagraphChild, TextRun, UnderlineType } from 'docx'
import { ACCENT_COLOR } from '../house-style.ts'

/** An address up to the next white space, but for the punctuation with which the sentence goes on. */
const URL_PATTERN = /(https?:\/\/(?=\S)(?:\S*[^\s.,;:!?)'"\]])?)/

const LINK_RUN = { color: ACCENT_COLOR, underline: { type: UnderlineType.SINGLE } }

/** The content of one paragraph: line feeds become line breaks, and addresses become links. */
export function runs(
  text: string,
  look: Pick<IRunOptions, 'bold' | 'color' | 'size'> = {},
): ParagraphChild[] {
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
