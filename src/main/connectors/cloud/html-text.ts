import { decodeCharacters } from '../../documents/extraction/xml-scan.ts'

/** What stands in these is not for readers. */
const UNREAD = ['script', 'style', 'title']
const ENDS_LINE = /^(?:br|\/?(?:div|h\d|li|p|table|tr))$/
const CELL = /^t[dh]$/

/**
 * Outlook reads some comments, which repeat for it what others are shown. The second choice takes, and gives back, one
 * that is never closed: otherwise the search would begin again at each later one.
 */
const COMMENTS = /<!--.*?-->|(<!--.*)/gs

/** The words of an HTML mail, line by line. Mails may be hostile, so all of this takes linear time. */
export function textOfHtml(html: string): string {
  const [beginning = '', ...pieces] = html.replace(COMMENTS, '$1').split('<')
  const lines: string[] = []
  let line = beginning
  let unread: string | undefined
  for (const piece of pieces) {
    const [tag = ''] = /^\/?\w+/.exec(piece.slice(0, 20).toLowerCase()) ?? []
    if (unread && tag !== `/${unread}`) continue
    unread = UNREAD.find(name => name === tag)
    if (ENDS_LINE.test(tag)) {
      lines.push(line)
      line = ''
    } else if (CELL.test(tag)) line += ' '
    const end = piece.indexOf('>')
    if (end >= 0 && !unread) line += piece.slice(end + 1)
  }
  return [...lines, line].map(decoded).filter(Boolean).join('\n')
}

const decoded = (line: string): string =>
  decodeCharacters(
    line
      .replaceAll('&nbsp;', ' ')
      .replace(/&#x([\da-f]{1,6});/gi, (_, code: string) => `&#${Number.parseInt(code, 16)};`),
  )
    .replace(/\s+/g, ' ')
    .trim()
