/**
 * Finds elements in the XML of an Office file without parsing it: no tree is built and no entity is defined. The text
 * may be hostile, so nothing here reads a character twice; a pattern such as /<a>.*?<\/a>/ would read the whole rest
 * again for every start tag that is never closed.
 */

export interface XmlElement {
  name: string
  attributes: string
  /** Up to the nearest end tag of its name; empty when it closes itself. */
  content: string
  start: number
  end: number
}

/** Makes the search for elements of these names. What lies inside a found element is not searched. */
export function elementsNamed(...names: string[]): (xml: string) => Generator<XmlElement> {
  const startTag = new RegExp(`<(${names.join('|')})(?=[\\s/>])`, 'g')
  return function* (xml) {
    const neverClosed: string[] = []
    for (let end = 0; ; ) {
      startTag.lastIndex = end
      const found = startTag.exec(xml)
      const tagEnd = found ? xml.indexOf('>', startTag.lastIndex) : -1
      if (!found || tagEnd < 0) return
      const { 1: name = '', index: start } = found
      const attributes = xml.slice(startTag.lastIndex, tagEnd)
      end = tagEnd + 1
      if (attributes.endsWith('/')) {
        yield { name, attributes, content: '', start, end }
      } else if (!neverClosed.includes(name)) {
        const endTag = xml.indexOf(`</${name}>`, end)
        if (endTag < 0) neverClosed.push(name)
        else {
          end = endTag + name.length + 3
          yield { name, attributes, content: xml.slice(tagEnd + 1, endTag), start, end }
        }
      }
    }
  }
}

/** Makes the reader of one attribute. Its value is not decoded. */
export function attributeNamed(name: string): (element: XmlElement) => string | undefined {
  const pattern = new RegExp(`\\s${name}=(?:"([^"]*)"|'([^']*)')`)
  return ({ attributes }) => {
    const found = pattern.exec(attributes)
    return found?.[1] ?? found?.[2]
  }
}

/** The XML less those of the found elements that are unwanted. */
export function without(
  xml: string,
  find: (xml: string) => Iterable<XmlElement>,
  unwanted: (element: XmlElement) => boolean,
): string {
  let kept = ''
  let from = 0
  for (const element of find(xml)) {
    if (!unwanted(element)) continue
    kept += xml.slice(from, element.start)
    from = element.end
  }
  return kept + xml.slice(from)
}

/** The decoded texts of the elements, one after the other. */
export function textOf(elements: Iterable<XmlElement>): string {
  let text = ''
  for (const { content } of elements) text += decodeCharacters(content)
  return text
}

export function decodeCharacters(xml: string): string {
  // The second choice takes, and gives back, a last "<" that nothing closes.
  const text = xml.includes('<') ? xml.replace(/<[^>]*>|(<[^>]*)/g, '$1') : xml
  if (!text.includes('&')) return text
  return text
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&apos;', "'")
    .replace(/&#(\d+);/g, (reference, code) => (code > 0x10ffff ? reference : String.fromCodePoint(code)))
    .replaceAll('&amp;', '&')
}
