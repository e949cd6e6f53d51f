import type { OfficePackage } from './office-package.ts'
import { decodeCharacters, elementsNamed } from './xml-scan.ts'

/** Elements that stand for a character. Without them "100", a tab and "200" would read as one number. */
const CHARACTERS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
  // A paragraph's tab stops are also called "w:tab"; taking their list as a whole hides them.
  'w:tabs': '',
}
const runContents = elementsNamed('w:t', ...Object.keys(CHARACTERS))

/** Lines end at end tags alone: a text box puts paragraphs inside a paragraph, whose own words go on behind it. */
export function* wordText(parts: OfficePackage): Generator<string> {
  for (const paragraph of (parts.get('word/document.xml') ?? '').split('</w:p>').slice(0, -1)) {
    let line = ''
    for (const { name, content } of runContents(paragraph))
      line += CHARACTERS[name] ?? decodeCharacters(content)
    line = line.trim()
    if (line) yield `${line}\n\n`
  }
}
