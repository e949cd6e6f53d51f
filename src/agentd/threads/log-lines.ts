import { closeSync, openSync, readSync } from 'node:fs'

const LINE_FEED = 10
const CHUNK_BYTES = 1 << 16

/**
 * Yields a file's lines as bytes, without their line feeds; `from` and `to` are byte offsets of line starts. Bytes,
 * because a log can exceed the maximum string length, and most of its lines need no decoding.
 */
export function* linesOf(path: string, from = 0, to = Number.POSITIVE_INFINITY): Generator<Buffer> {
  const file = openSync(path, 'r')
  try {
    let begun: Buffer[] = []
    for (let at = from; at < to; ) {
      const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, to - at))
      const bytes = chunk.subarray(0, readSync(file, chunk, 0, chunk.length, at))
      if (bytes.length === 0) break
      at += bytes.length
      let start = 0
      for (let end = bytes.indexOf(LINE_FEED); end >= 0; end = bytes.indexOf(LINE_FEED, start)) {
        const rest = bytes.subarray(start, end)
        yield begun.length > 0 ? Buffer.concat([...begun, rest]) : rest
        begun = []
        start = end + 1
      }
      if (start < bytes.length) begun.push(bytes.subarray(start))
    }
    if (begun.length > 0) yield Buffer.concat(begun)
  } finally {
    closeSync(file)
  }
}

/**
 * Makes a test for lines that start with one of these prefixes. It compares bytes, which is much faster than
 * decoding.
 */
export function linesStarting(...starts: string[]): (line: Buffer) => boolean {
  const known = starts.map(start => Buffer.from(start))
  return line => {
    for (const start of known) {
      const { length } = start
      // Comparing the prefix's last byte first rules out nearly all other lines, and all that are too short.
      if (line[length - 1] === start[length - 1] && line.compare(start, 0, length, 0, length) === 0)
        return true
    }
    return false
  }
}
