import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Readable, Writable } from 'node:stream'
import { awakeTimeout } from '../../../../node/awake-timeout.ts'
import { signalGroup } from '../../../../node/process-groups.ts'
import { startWithOnly } from '../../../../node/sandbox/inherited-descriptors.ts'
import type { SandboxedProgram } from '../../../../node/sandbox/sandboxed-program.ts'
import { serialQueue } from '../../../../node/serial-queue.ts'

const TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024

export interface ShellResult {
  exitCode: number
  stdout: string
  stderr: string
}

export interface SandboxedShell {
  /** Command lines run one after the other. Once one could not be run, neither can any other. */
  run(line: string): Promise<ShellResult>
  end(): Promise<void>
}

/**
 * Starts a shell that takes command lines until it is ended. Starting a sandbox takes longer than most git commands,
 * and a single worktree needs several of them.
 */
export function startShell({ file, args, cwd, env, inputs = [] }: SandboxedProgram): SandboxedShell {
  // Detached, it has no terminal: a program in there could else type into the one that Orvo was started from.
  const child = startWithOnly(['pipe', 'pipe', 'pipe', ...inputs.map(() => 'pipe' as const)], stdio =>
    spawn(file, args, { cwd, env, stdio, detached: true }),
  )
  const [stdin, stdout, stderr, ...others] = child.stdio as [Writable, Readable, Readable, ...Writable[]]
  // The shell may end without having read everything; what it printed tells why.
  stdin.on('error', () => {})
  for (const [index, bytes] of inputs.entries()) others[index]?.on('error', () => {}).end(bytes)

  let failure = ''
  const kill = (reason = '') => {
    failure ||= reason
    if (child.pid) signalGroup(child.pid, 'SIGKILL')
  }
  const closed = new Promise<void>(resolve => {
    // What a command left running could hold the output open for ever.
    child.once('exit', () => kill())
    child.once('close', () => resolve())
    child.once('error', error => {
      failure = error.message
      resolve()
    })
  })
  const tooMuch = () => kill(`More than ${MAX_OUTPUT_BYTES / 1024 ** 2} MB were printed.`)
  const [output, complaints] = [new MarkedOutput(stdout, tooMuch), new MarkedOutput(stderr, tooMuch)]
  const oneAtATime = serialQueue()

  async function run(line: string): Promise<ShellResult> {
    const mark = randomUUID()
    const timeout = awakeTimeout(TIMEOUT_MS, () => kill(`It took more than ${TIMEOUT_MS / 1000} seconds.`))
    const results = Promise.all([output.upTo(mark), complaints.upTo(mark)])
    stdin.write(`${line} < /dev/null; code=$?; echo ":$code ${mark}"; echo ":$code ${mark}" >&2\n`)
    const ended = await Promise.race([results, closed])
    timeout.cancel()
    if (!ended) throw new Error(failure || complaints.rest() || 'The sandbox ended.')
    const [{ exitCode, text }, { text: stderr }] = ended
    return { exitCode, stdout: text, stderr }
  }

  return {
    run: line => oneAtATime(() => run(line)),
    end() {
      stdin.end()
      return closed
    },
  }
}

/** Divides a stream at the lines with which the shell ends each command's output: its exit code and a mark. */
class MarkedOutput {
  #chunks: Buffer[] = []
  #bytes = 0
  #lastLine = ''
  #onData = () => {}

  constructor(stream: Readable, onTooMuch: () => void) {
    stream.on('data', (chunk: Buffer) => {
      this.#chunks.push(chunk)
      this.#bytes += chunk.length
      this.#lastLine = (this.#lastLine + chunk.toString('latin1', Math.max(0, chunk.length - 50))).slice(-50)
      if (this.#bytes > MAX_OUTPUT_BYTES) onTooMuch()
      this.#onData()
    })
  }

  upTo(mark: string): Promise<{ exitCode: number; text: string }> {
    const end = new RegExp(`:(\\d+) ${mark}\\n$`)
    return new Promise(resolve => {
      this.#onData = () => {
        const [line, exitCode] = end.exec(this.#lastLine) ?? []
        if (line !== undefined)
          resolve({ exitCode: Number(exitCode), text: this.rest().slice(0, -line.length) })
      }
    })
  }

  /** What has come since the last mark. */
  rest(): string {
    const text = Buffer.concat(this.#chunks).toString()
    this.#chunks = []
    this.#bytes = 0
    return text
  }
}
