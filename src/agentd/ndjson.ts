/*
 * Writes frames as lines of JSON and reads them back from a byte stream. `push` cuts each chunk at
 * its line feeds, joins the first cut to whatever earlier chunks left over, and hands complete
 * lines to `decodeLine`. What follows the last line feed is held for the next call. Bad input
 * comes back as a refusal in its place among the results, so the frames after it are still read.
 */
import { MAX_FRAME_BYTES, RpcError, type RpcErrorCode, type RpcFrame } from '../shared/daemon/rpc.ts'
import { isRecord } from '../shared/is-record.ts'

const LINE_FEED = 10
const CARRIAGE_RETURN = 13

export type DecodeResult =
  | { ok: true; frame: RpcFrame }
  | {
      ok: false
      code: RpcErrorCode
      message: string
      /** How long the refused line was. */
      rawBytes: number
      /** Present when the frame could still be answered. */
      id?: number
    }

/**
 * `JSON.stringify` escapes line feeds inside strings, so the one added here is the only one and
 * marks the end of the frame.
 */
export const encodeFrame = (frame: RpcFrame): string => `${JSON.stringify(frame)}\n`

/** Cuts a byte stream into lines and each line into a frame. An oversized line costs no more than itself. */
export class NdjsonDecoder {
  readonly #limit: number
  /**
   * These are views into the chunks, not copies: a caller must not overwrite a chunk it has
   * pushed.
   */
  #held: Buffer[] = []
  #heldBytes = 0
  #discarding = false

  constructor(limit: number = MAX_FRAME_BYTES) {
    this.#limit = limit
  }

  push(chunk: Buffer): DecodeResult[] {
    const results: DecodeResult[] = []
    let start = 0
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
      const result = this.#endLine(chunk.subarray(start, end))
      if (result) results.push(result)
      start = end + 1
    }
    const refusal = this.#hold(chunk.subarray(start))
    if (refusal) results.push(refusal)
    return results
  }

  reset(): void {
    this.#held = []
    this.#heldBytes = 0
    this.#discarding = false
  }

  #endLine(tail: Buffer): DecodeResult | undefined {
    // Read before `reset` clears it; otherwise the end of an oversized line would be decoded as a
    // line of its own.
    const isRestOfOversized = this.#discarding
    const bytes = this.#held.length > 0 ? Buffer.concat([...this.#held, tail]) : tail
    this.reset()
    if (isRestOfOversized) return undefined
    const line = bytes.at(-1) === CARRIAGE_RETURN ? bytes.subarray(0, -1) : bytes
    if (line.length === 0) return undefined
    // `#hold` has not seen this total: with a limit of 40, 30 held bytes and a tail of 20 are
    // first refused here.
    if (line.length > this.#limit) {
      return refuse(RpcError.InvalidRequest, `frame exceeds ${this.#limit} bytes`, line.length)
    }
    return decodeLine(line.toString('utf8'), line.length)
  }

  #hold(rest: Buffer): DecodeResult | undefined {
    if (this.#discarding || rest.length === 0) return undefined
    this.#held.push(rest)
    this.#heldBytes += rest.length
    if (this.#heldBytes <= this.#limit) return undefined
    // Saved before `reset` sets the count to zero. It tells the bytes seen so far, as the line has
    // not ended yet.
    const rawBytes = this.#heldBytes
    this.reset()
    this.#discarding = true
    const message = `frame exceeds ${this.#limit} bytes; discarding to next newline`
    return refuse(RpcError.InvalidRequest, message, rawBytes)
  }
}

/** @internal Exported for tests. */
export function decodeLine(text: string, rawBytes: number): DecodeResult {
  let frame: unknown
  try {
    frame = JSON.parse(text)
  } catch {
    return refuse(RpcError.ParseError, 'not valid JSON', rawBytes)
  }
  if (!isRecord(frame)) return refuse(RpcError.InvalidRequest, 'frame is not an object', rawBytes)
  const id = Number.isInteger(frame.id) ? (frame.id as number) : undefined
  if (frame.jsonrpc !== '2.0') {
    return refuse(RpcError.InvalidRequest, 'missing or wrong "jsonrpc" version', rawBytes, id)
  }
  const isCall = typeof frame.method === 'string' && frame.method !== ''
  // Tested by presence, since `null` is a valid result.
  const isAnswer = 'result' in frame || 'error' in frame
  if (!isCall && !isAnswer) {
    const message = 'frame is neither a request, a notification, nor a response'
    return refuse(RpcError.InvalidRequest, message, rawBytes, id)
  }
  if (isAnswer && id === undefined) {
    return refuse(RpcError.InvalidRequest, 'response frame without an integer id', rawBytes)
  }
  return { ok: true, frame: frame as unknown as RpcFrame }
}

function refuse(code: RpcErrorCode, message: string, rawBytes: number, id?: number): DecodeResult {
  return { ok: false, code, message, rawBytes, ...(id !== undefined && { id }) }
}
