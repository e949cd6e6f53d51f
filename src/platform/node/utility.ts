import { type ChildProcess, fork } from 'node:child_process'
import { constants } from 'node:os'
import { PassThrough, type Readable } from 'node:stream'
import { within } from '../../node/within.ts'
import type { Utilities, Utility, UtilityEvents } from '../contract.ts'
import { Emitter } from '../emitter.ts'
import { taskQueue } from './task-queue.ts'

/** A program started by the child may hold its standard error open for good. */
const STDERR_GRACE_MS = 250

export interface UtilityHost extends Utilities {
  /** Kills all that still run. */
  killAll(): void
}

/** Starts Node programs that speak plain texts with us; `child.ts` is their end. */
export function utilityHost(): UtilityHost {
  const running = new Set<Utility>()
  return {
    start(file, options) {
      const utility = new UtilityProcess(
        fork(file, [], {
          cwd: options.cwd,
          env: options.env,
          // In a process group of its own, so that Control-C reaches only us and the child is shut down in order.
          detached: true,
          // Opened by SIGUSR1 only, as ours is, which has the standard port.
          execArgv: [`--title=${options.title}`, '--inspect-port=9230'],
          serialization: 'advanced',
          stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
        }),
      )
      running.add(utility)
      utility.on('ended', () => running.delete(utility))
      return utility
    },
    killAll() {
      for (const utility of running) utility.kill()
    },
  }
}

class UtilityProcess extends Emitter<UtilityEvents> implements Utility {
  readonly stderr: Readable
  readonly #child: ChildProcess

  constructor(child: ChildProcess) {
    super()
    this.#child = child
    // Node makes no stream when the program could not be started.
    this.stderr = child.stderr ?? new PassThrough().end()
    const inTurn = taskQueue()
    const end = (code: number) => inTurn(() => this.raise('ended', { code }))

    child.once('spawn', () => inTurn(() => this.raise('started', {})))
    child.on('message', text => inTurn(() => this.raise('message', String(text))))
    child.on('error', () => {
      // Without a pid the program never started. Later errors are the channel's, and the exit event follows them.
      if (child.pid === undefined) end(-1)
    })
    // The exit event can come before the last messages are read, so wait for the channel to close too.
    const exited = new Promise<number>(resolve =>
      child.once('exit', (code, signal) => resolve(signal ? 128 + constants.signals[signal] : (code ?? 1))),
    )
    const read = new Promise<void>(resolve => child.once('disconnect', resolve))
    const closed = new Promise<void>(resolve => child.once('close', () => resolve()))
    void Promise.all([exited, read]).then(async ([code]) => {
      await within(STDERR_GRACE_MS, closed)
      end(code)
    })
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  post(text: string): void {
    // The callback takes the error of a channel that is closing: the text is dropped, as promised.
    if (this.#child.connected) this.#child.send(text, () => {})
  }

  kill(): void {
    this.#child.kill('SIGKILL')
  }
}
