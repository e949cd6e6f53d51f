import { fault } from '../../fault.ts'

/** What passes between the page and the main process, either way, always in lists. */
export type Envelope =
  | { channel: string; payload?: unknown; ask?: number }
  | { answer: number; payload?: unknown; error?: string }
  | { file: number }

const PAYLOAD_AT_MOST = 64 * 2 ** 20
/** Longer texts cost the engine's pipe more than their pieces do. */
const PIECE = 2 ** 18

// Half of this file's callers share their realm with the page's own scripts, which can replace every method there.
// An envelope is therefore only ever put together with "+" and with this function, kept from before they ran.
const { stringify } = JSON
export const quoted: (text: string) => string = stringify

/** @param head The other members, as JSON. */
export function envelope(head: string, payload: unknown): string {
  return payload === undefined ? `{${head}}` : `{${head},"payload":${payloadText(payload)}}`
}

function payloadText(payload: unknown): string {
  let text: string
  try {
    if (!isJson(payload)) throw new TypeError('This is no JSON value.')
    text = stringify(payload)
  } catch (error) {
    throw fault('BAD_INPUT', 'Only plain JSON values can be sent.', error)
  }
  if (text.length > PAYLOAD_AT_MOST) throw fault('BAD_INPUT', 'This message is too large to send.')
  return text
}

/** Serialising alone would quietly turn a map into {}, a date into a text and "not a number" into null. */
function isJson(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true
    case 'number':
      return Number.isFinite(value)
    case 'object': {
      if (value === null) return true
      if (Array.isArray(value)) return value.every(isJson)
      const prototype = Object.getPrototypeOf(value)
      if (prototype !== null && Object.getPrototypeOf(prototype) !== null) return false
      // Members without a value are dropped.
      return Object.values(value).every(member => member === undefined || isJson(member))
    }
    default:
      return false
  }
}

/** Joins the envelopes of one turn into one list: each call into the engine costs as much as ten small messages. */
export function outbox(carry: (list: string) => void): (envelope: string) => void {
  const later = queueMicrotask
  let waiting = ''
  const flush = () => {
    if (waiting === '') return
    const list = `[${waiting}]`
    waiting = ''
    carry(list)
  }
  return envelope => {
    if (waiting === '') later(flush)
    waiting = waiting === '' ? envelope : `${waiting},${envelope}`
    if (waiting.length > PIECE) flush()
  }
}

/** `last` marks the end of the text. */
export function inPieces(text: string, carry: (piece: string, last: boolean) => void): void {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + PIECE
    // Two units that stand for one character must stay together.
    if (isTrailing(text.charCodeAt(end))) end++
    carry(text.slice(start, end), end >= text.length)
  }
}

const isTrailing = (unit: number) => unit >= 0xdc00 && unit < 0xe000
