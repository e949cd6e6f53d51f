import { fault } from '../../fault.ts'

/** One message between the page and the main process, in either direction. Envelopes always travel in JSON lists. */
export type Envelope =
  | { channel: string; payload?: unknown; ask?: number }
  | { answer: number; payload?: unknown; error?: string }
  | { file: number }

const MAX_PAYLOAD_CHARS = 64 * 2 ** 20
/** Measured: the DevTools pipe carries a long text faster in chunks of this size than whole. */
const CHUNK_CHARS = 2 ** 18

// This file also runs in the page's main world, where the page's scripts can replace every built-in method. So an
// envelope is only ever built with "+" and with this function, saved before those scripts ran.
const { stringify } = JSON
export const quote: (text: string) => string = stringify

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
  if (text.length > MAX_PAYLOAD_CHARS) throw fault('BAD_INPUT', 'This message is too large to send.')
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

/** Batches the envelopes of one tick into one list: a DevTools call costs as much as ten small messages. */
export function outbox(send: (list: string) => void): (envelope: string) => void {
  const later = queueMicrotask
  let waiting = ''
  const flush = () => {
    if (waiting === '') return
    const list = `[${waiting}]`
    waiting = ''
    send(list)
  }
  return envelope => {
    if (waiting === '') later(flush)
    waiting = waiting === '' ? envelope : `${waiting},${envelope}`
    if (waiting.length > CHUNK_CHARS) flush()
  }
}

/** Splits a text into chunks; `last` marks the final one. */
export function inChunks(text: string, send: (chunk: string, last: boolean) => void): void {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + CHUNK_CHARS
    // Never split a surrogate pair.
    if (isLowSurrogate(text.charCodeAt(end))) end++
    send(text.slice(start, end), end >= text.length)
  }
}

const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit < 0xe000
