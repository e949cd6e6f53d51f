import { decodeCharacters } from '../../documents/extraction/xml-scan.ts'
import { TableLines } from './html-table-lines.ts'

/** What stands in these is not for readers. */
const UNREAD = ['script', 'style', 'title']
const ENDS_LINE = /^\/?(?:blockquote|br|div|h\d|li|p|table|t[dhr])$/
const LINK = /^\/?a$/
const HREF = /\shref\s*=\s*(?:"([^"]*)"|'([^']*)')/i

/**
 * Outlook reads some comments, which repeat for it what others are shown. The second choice takes, and gives back, one
 * that is never closed: otherwise the search would begin again at each later one.
 */
const COMMENTS = /<!--.*?-->|(<!--.*)/gs

/**
 * The words of an HTML mail, line by line. A link's words are followed by a number, such as "[1]", whose address stands
 * at the end: tracking addresses are often longer than the text, and are then the first that a length limit cuts off.
 * Mails may be hostile, so all of this takes linear time.
 */
export function textOfHtml(html: string): string {
  const [beginning = '', ...pieces] = html.replace(COMMENTS, '$1').split('<')
  const lines = new TableLines()
  let line = beginning
  let unread: string | undefined
  const numbers = new Map<string, number>()
  /** What is to follow the words of the link that is open. */
  let reference = ''
  for (const piece of pieces) {
    const [tag = ''] = /^\/?\w+/.exec(piece.slice(0, 20).toLowerCase()) ?? []
    if (unread && tag !== `/${unread}`) continue
    unread = UNREAD.find(name => name === tag)
    const end = piece.indexOf('>')
    if (ENDS_LINE.test(tag)) {
      lines.add(decoded(line))
      line = ''
      lines.pass(tag, piece.slice(0, end))
    } else if (LINK.test(tag)) {
      line += reference
      const address = webAddressIn(piece.slice(0, end))
      if (address && !numbers.has(address)) numbers.set(address, numbers.size + 1)
      reference = address && ` [${numbers.get(address)}]`
    }
    if (end >= 0 && !unread) line += piece.slice(end + 1)
  }
  lines.add(decoded(line))
  const addresses = Array.from(numbers, ([address, number]) => `[${number}] ${address}`)
  return [...lines.finish(), ...addresses].join('\n')
}

/** Empty for a tag without one. */
function webAddressIn(tag: string): string {
  const [, quoted, singleQuoted] = HREF.exec(tag) ?? []
  const address = decoded(quoted ?? singleQuoted ?? '')
  return /^https?:/i.test(address) ? address : ''
}

const decoded = (line: string): string =>
  decodeCharacters(
    line
      .replaceAll('&nbsp;', ' ')
      .replace(/&#x([\da-f]{1,6});/gi, (_, code: string) => `&#${Number.parseInt(code, 16)};`),
  )
    .replace(/\s+/g, ' ')
    .trim()
