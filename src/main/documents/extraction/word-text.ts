import type { OfficePackage } from './office-package.ts'
import { decodeCharacters, elementsNamed, without } from './xml-scan.ts'

/** Elements that stand for a character. Without them "100", a tab and "200" would read as one number. */
const CHARACTERS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
  // A paragraph's tab stops are also called "w:tab"; taking their list as a whole hides them.
  'w:tabs': '',
  // How the characters beside it are read aloud.
  'w:rt': '',
}
const runContents = elementsNamed('w:t', ...Object.keys(CHARACTERS))
const legacyShapes = elementsNamed('w:pict')

/** A text box puts paragraphs inside a paragraph, whose own words may stand before it and go on behind it. */
const LINE_END = /<\/w:p>|<w:txbxContent\b/

export function* wordText(parts: OfficePackage): Generator<string> {
  const xml = withoutFallbackShapes(parts.get('word/document.xml') ?? '')
  for (const paragraph of xml.split(LINE_END).slice(0, -1)) {
    let line = ''
    for (const { name, content } of runContents(paragraph))
      line += CHARACTERS[name] ?? decodeCharacters(content)
    line = line.trim()
    if (line) yield `${line}\n\n`
  }
}

/** Word writes each text box twice, the second time for older readers. Other fallbacks stay: an emoji has no other text. */
const withoutFallbackShapes = (xml: string): string =>
  without(xml, legacyShapes, ({ start }) => xml.startsWith('<mc:Fallback', xml.lastIndexOf('<', start - 1)))
