import { boundUtf8 } from '../../bound-utf8.ts'
import type { ThreadStore } from '../../contracts.ts'

/** Of each stream, this much stays on the item. */
const ITEM_TAIL_BYTES = 256 * 1024

/** How much output of one command is shown as it arrives; the end of the rest comes with the finished item. */
const LIVE_OUTPUT_BYTES = 4 * 1024 * 1024
/** Charged for each delta on top of its text, since a command can write byte by byte. */
const DELTA_BYTES = 256

/** Shows a command's output while it arrives, and keeps the end of each stream for the command's item. */
export function liveOutput(store: ThreadStore, threadId: string, itemId: string) {
  const stdout = outputTail()
  const stderr = outputTail()
  let shown = 0
  const take = (stream: 'stdout' | 'stderr', tail: OutputTail) => (chunk: string) => {
    tail.push(chunk)
    shown += Buffer.byteLength(chunk) + DELTA_BYTES
    if (shown > LIVE_OUTPUT_BYTES) return
    store.publish(threadId, 'item/commandExecution/outputDelta', { threadId, itemId, stream, chunk })
  }
  return {
    onStdout: take('stdout', stdout),
    onStderr: take('stderr', stderr),
    stdoutTail: stdout.text,
    stderrTail: stderr.text,
  }
}

interface OutputTail {
  push(chunk: string): void
  text(): string
}

function outputTail(): OutputTail {
  let kept = ''
  return {
    push(chunk) {
      kept += chunk
      // Trimmed only at twice the limit, since each trim copies the whole text.
      if (kept.length > 2 * ITEM_TAIL_BYTES) kept = boundUtf8(kept, ITEM_TAIL_BYTES)
    },
    text: () => boundUtf8(kept, ITEM_TAIL_BYTES),
  }
}
