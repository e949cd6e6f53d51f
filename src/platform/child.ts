import { within } from '../node/within.ts'
import type { ParentPort } from './contract.ts'
import { ignoreDebuggerSignal } from './node/debugger-signal.ts'
import { taskQueue } from './node/task-queue.ts'

const FLUSH_TIMEOUT_MS = 500

/** The way to the process that started this one; null when it was started without a channel. */
export const parentPort: ParentPort | null = process.send ? openPort() : null

function openPort(): ParentPort {
  const inTurn = taskQueue()
  const unsent = new Set<Promise<unknown>>()

  ignoreDebuggerSignal()
  // Also reached when the parent was killed: the system closes its end of the channel.
  process.once('disconnect', () => process.exit())

  return {
    onMessage(listener) {
      // Node buffers the messages that arrive before the first listener is added.
      process.on('message', text => inTurn(() => listener(String(text))))
    },
    post(text) {
      if (!process.connected) throw new Error('The channel to the parent process is closed.')
      const sent: Promise<unknown> = new Promise<void>(resolve => {
        process.send?.(text, undefined, undefined, () => resolve())
      }).then(() => unsent.delete(sent))
      unsent.add(sent)
    },
    async exit(code) {
      // Set first, so that the exit code also holds if the parent disconnects while we wait.
      process.exitCode = code
      await within(FLUSH_TIMEOUT_MS, Promise.all(unsent))
      return process.exit(code)
    },
  }
}
