import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync } from 'node:fs'
import { constants } from 'node:os'
import type { Readable, Writable } from 'node:stream'
import { awakeTimeout } from '../../../node/awake-timeout.ts'
import { delay, type ProcessGroupRegistry, signalGroup } from '../../../node/process-groups.ts'
import { startWithOnly } from '../../../node/sandbox/inherited-descriptors.ts'
import { type OutputPipe, openOutputPipes } from './output-pipes.ts'
import { TailBuffer } from './output-tail.ts'

export interface Program {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  /** The folder where its output pipes were made. */
  scratch: string
  /** What the program reads on its descriptors from 3 on. */
  inputs?: Buffer[]
}

export interface RunOptions {
  threadId: string
  timeoutMs: number
  onStdout?: (chunk: string) => void
  onStderr?: (chunk: string) => void
  signal?: AbortSignal
}

export interface ProcessOutcome {
  /** Null when the program ended by a signal or never ran. */
  exitCode: number | null
  signal: NodeJS.Signals | null
  stdoutTail: string
  stderrTail: string
  timedOut: boolean
  interrupted: boolean
  /** Whether either tail lost its beginning. */
  truncated: boolean
  pgid: number | null
}

const DEFAULT_MAX_OUTPUT_BYTES = 256 * 1024

const TIMEOUT_GRACE_MS = 1000
const ABORT_GRACE_MS = 250
/** How long output may stay open after the last signal: a process that left the group can hold it for ever. */
const LET_GO_MS = 1000

interface End {
  exitCode: number | null
  signal: NodeJS.Signals | null
}

/** Runs a program in a process group of its own and sees to it that the whole group ends. */
export async function runProcess(
  program: Program,
  options: RunOptions,
  registry: ProcessGroupRegistry,
): Promise<ProcessOutcome> {
  const pipes = openOutputPipes(program.scratch)
  try {
    return await runInto(pipes, program, options, registry)
  } finally {
    for (const { reader } of pipes) reader.destroy()
  }
}

async function runInto(
  pipes: readonly OutputPipe[],
  program: Program,
  options: RunOptions,
  registry: ProcessGroupRegistry,
): Promise<ProcessOutcome> {
  const { threadId, signal } = options
  const child = start(program, pipes)
  const output = pipes.length > 0 ? pipes.map(({ reader }) => reader) : [child.stdout, child.stderr]
  const pgid = child.pid ?? null

  let letGo = () => {}
  const exited = new Promise<End>(resolve => {
    child.once('exit', (exitCode, signal) => resolve({ exitCode, signal }))
    child.once('error', () => resolve({ exitCode: null, signal: null }))
    letGo = () => {
      for (const reader of output) reader?.destroy()
      resolve({ exitCode: child.exitCode, signal: child.signalCode })
    }
  })

  if (pgid !== null) {
    try {
      registry.register(threadId, pgid)
    } catch (cause) {
      signalGroup(pgid, 'SIGKILL')
      const message = 'The command was stopped because its process group could not be journaled durably.'
      throw new Error(message, { cause })
    }
  }

  let hasEnded = false
  const stop = async (graceMs: number) => {
    if (pgid === null) return
    signalGroup(pgid, 'SIGTERM')
    await delay(graceMs)
    if (!hasEnded) signalGroup(pgid, 'SIGKILL')
    await delay(LET_GO_MS)
    if (!hasEnded) letGo()
  }

  for (const [index, bytes] of (program.inputs ?? []).entries()) {
    const input = child.stdio[3 + index] as Writable | undefined
    // The program may end without having read it; how it ended tells why.
    input?.on('error', () => {}).end(bytes)
  }

  const failures: unknown[] = []
  const collect = (reader?: Readable | null, report?: (chunk: string) => void): TailBuffer => {
    const tail = new TailBuffer(DEFAULT_MAX_OUTPUT_BYTES)
    reader?.setEncoding('utf8').on('data', (chunk: string) => {
      tail.push(chunk)
      if (failures.length > 0) return
      try {
        report?.(chunk)
      } catch (error) {
        failures.push(error)
        void stop(ABORT_GRACE_MS)
      }
    })
    return tail
  }
  const stdout = collect(output[0], options.onStdout)
  const stderr = collect(output[1], options.onStderr)

  let timedOut = false
  const timeout = awakeTimeout(Math.max(1000, options.timeoutMs), () => {
    timedOut = true
    void stop(TIMEOUT_GRACE_MS)
  })
  let interrupted = false
  const interrupt = () => {
    interrupted = true
    void stop(ABORT_GRACE_MS)
  }
  signal?.addEventListener('abort', interrupt)
  if (signal?.aborted) interrupt()

  // Output that cannot be read any more has ended too. The command itself may still run.
  await Promise.allSettled(output.map(reader => reader && once(reader, 'close')))
  const end = await exited
  hasEnded = true
  timeout.cancel()
  signal?.removeEventListener('abort', interrupt)
  if (pgid !== null) {
    // Members that outlived the shell end with it.
    signalGroup(pgid, 'SIGKILL')
    registry.release(threadId, pgid)
  }
  if (failures.length > 0) throw failures[0]
  return {
    ...(timedOut || interrupted ? namingSignal(end) : end),
    stdoutTail: stdout.text(),
    stderrTail: stderr.text(),
    timedOut,
    interrupted,
    truncated: stdout.truncated || stderr.truncated,
    pgid,
  }
}

function start({ file, args, cwd, env, inputs = [] }: Program, pipes: readonly OutputPipe[]) {
  const [stdout, stderr] = pipes
  try {
    return startWithOnly(
      ['ignore', stdout?.writer ?? 'pipe', stderr?.writer ?? 'pipe', ...inputs.map(() => 'pipe' as const)],
      stdio => spawn(file, args, { cwd, env, detached: true, stdio }),
    )
  } finally {
    // The child has its own copies; the pipes report their end only once ours are closed.
    for (const { writer } of pipes) closeSync(writer)
  }
}

/** A program that runs the shell as its child reports the shell's signal as 128 and the signal's number. */
function namingSignal(end: End): End {
  const number = (end.exitCode ?? 0) - 128
  const found = Object.entries(constants.signals).find(([, value]) => value === number)
  return found ? { exitCode: null, signal: found[0] as NodeJS.Signals } : end
}
