import { within } from '../node/within.ts'
import type { ParentPort } from './contract.ts'
import { ignoreDebuggerSignal } from './node/debugger-signal.ts'
import { ownTurns } from './node/task-queue.ts'

const flushAtMostMs = 500

/** The way to the process that started this one; null when it was started without a channel. */
export const parentPort: ParentPort | null = process.send ? openPort() : null

function openPort(): ParentPort {
  const inTurn = ownTurns()
  const unsent = new Set<Promise<unknown>>()

  ignoreDebuggerSignal()
  // Also reached when the parent was killed: the system closes its end of the channel.
  process.once('disconnect', () => process.exit())

  return {
    onMessage(listener) {
      // Node keeps what comes before the first listener.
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
      // Should the parent go meanwhile, the code still holds.
      process.exitCode = code
      await within(flushAtMostMs, Promise.all(unsent))
      return process.exit(code)
    },
  }
}
