import { isRecord } from '../../../shared/is-record.ts'

/**
 * The text of `JSON.stringify(value, null, 2)` and a line feed, in pieces. Made in one go, the text of a long table
 * would hold the main thread for a second; here the elements of a list are written one by one.
 */
export function* jsonPieces(value: object): Generator<string> {
  yield* piecesOf(value, '\n')
  yield '\n'
}

function* piecesOf(value: unknown, newLine: string): Generator<string> {
  const inner = `${newLine}  `
  if (Array.isArray(value) && value.length > 0) {
    for (const [index, element] of value.entries())
      yield `${index ? ',' : '['}${inner}${whole(element, inner)}`
    yield `${newLine}]`
  } else if (isRecord(value) && Object.values(value).some(Array.isArray)) {
    const members = Object.entries(value).filter(([, member]) => member !== undefined)
    for (const [index, [key, member]] of members.entries()) {
      yield `${index ? ',' : '{'}${inner}${JSON.stringify(key)}: `
      yield* piecesOf(member, inner)
    }
    yield `${newLine}}`
  } else {
    yield whole(value, newLine)
  }
}

const whole = (value: unknown, newLine: string): string =>
  JSON.stringify(value, null, 2).replaceAll('\n', newLine)
