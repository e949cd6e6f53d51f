import { posix } from 'node:path'
import { numberedParts, type OfficePackage } from './office-package.ts'
import { rowText } from './table-row.ts'
import { attributeNamed, decodeCharacters, elementsNamed, without, type XmlElement } from './xml-scan.ts'

const shapes = elementsNamed('p:sp')
const placeholders = elementsNamed('p:ph')
const fields = elementsNamed('a:fld')
const lines = elementsNamed('a:p', 'a:tr')
const cells = elementsNamed('a:tc')
const paragraphs = elementsNamed('a:p')
const runContents = elementsNamed('a:t', 'a:br')
const relationships = elementsNamed('Relationship')
const typeOf = attributeNamed('type')
const relationshipType = attributeNamed('Type')
const relationshipTarget = attributeNamed('Target')

export function* slidesText(parts: OfficePackage): Generator<string> {
  // Read once each, however many slides point at them.
  const allNotes = new Map(
    numberedParts(parts, 'ppt/notesslides/notesslide').map(({ name, xml }) => [name, wordsOf(xml)]),
  )
  for (const [index, { name, xml }] of numberedParts(parts, 'ppt/slides/slide').entries()) {
    const position = index + 1
    const body = wordsOf(xml)
    const notes = allNotes.get(notesPartOf(parts, name, position))
    yield `## Slide ${position}`
    if (body) yield `\n${body}`
    if (notes && notes !== String(position)) yield `\nSpeaker notes: ${notes}`
    yield '\n\n'
  }
}

/** Only slides with notes have a notes part, so its number says nothing of its slide. Empty for a slide without. */
function notesPartOf(parts: OfficePackage, slide: string, position: number): string {
  const links = parts.get(`ppt/slides/_rels/${posix.basename(slide)}.rels`)
  if (links === undefined) return `ppt/notesslides/notesslide${position}.xml`
  const link = [...relationships(links)].find(link => relationshipType(link)?.endsWith('/notesSlide'))
  const target = link && relationshipTarget(link)
  return target ? posix.resolve('/ppt/slides', target.toLowerCase()).slice(1) : ''
}

/** A line for each paragraph, and for each row of a table. */
function wordsOf(xml: string): string {
  const own = without(without(xml, shapes, isFooterShape), fields, isFooterField)
  const texts = Array.from(lines(own), line =>
    line.name === 'a:tr' ? rowText(Array.from(cells(line.content), cellWords)) : paragraphWords(line),
  )
  return texts.filter(Boolean).join('\n')
}

const cellWords = (cell: XmlElement): string =>
  Array.from(paragraphs(cell.content), paragraphWords).join('\n\n')

/** A program may divide its text into runs anywhere, also within a word. */
function paragraphWords(paragraph: XmlElement): string {
  let words = ''
  for (const { name, content } of runContents(paragraph.content))
    words += name === 'a:br' ? '\n' : decodeCharacters(content)
  return words.trim()
}

const isFooterShape = ({ content }: XmlElement): boolean =>
  [...placeholders(content)].some(placeholder => /^(sldNum|dt|ftr)$/.test(typeOf(placeholder) ?? ''))

const isFooterField = (field: XmlElement): boolean => /^(slidenum$|datetime)/.test(typeOf(field) ?? '')
