import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { childEnvironment } from '../../../../node/child-environment.ts'
import { guardAgainstOrphans } from '../../../../node/orphan-guard.ts'
import { signalGroup } from '../../../../node/process-groups.ts'
import { errMessage } from '../../../../shared/err-message.ts'
import { type OfficeErrorCode, OfficeGenerationError } from '../office-error.ts'
import { type Limits, withinLimits } from '../operation-deadline.ts'

const OUTPUT_LIMIT = 64 * 1024
const MAX_DETAIL_LENGTH = 500
const GRACE_MS = 500

export interface OfficeProcessOptions extends Limits {
  cwd: string
  env?: NodeJS.ProcessEnv
  /** For a program that cannot be started or ends badly. */
  failureCode?: OfficeErrorCode
}

/** Runs a program to its end, without a shell. Returns the beginning of what it printed. */
export function runOfficeProcess(
  program: string,
  args: readonly string[],
  { cwd, env = childEnvironment(), failureCode = 'generation_failed', ...limits }: OfficeProcessOptions,
): Promise<{ stdout: string; stderr: string }> {
  return withinLimits(limits, async signal => {
    // Detached, it leads a process group that holds whatever it starts.
    const child = spawn(program, args, { cwd, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] })
    // A quit does not wait for the grace that `terminate` gives, and a crash signals nothing at all.
    if (child.pid) child.once('close', guardAgainstOrphans(child.pid))
    const kept = { stdout: captureHead(child.stdout), stderr: captureHead(child.stderr) }
    signal.addEventListener('abort', () => terminate(child))
    const [status] = await once(child, 'close').catch(cause => {
      const message = `Could not start the Office renderer: ${errMessage(cause)}`
      throw new OfficeGenerationError(failureCode, message, { cause })
    })
    signal.throwIfAborted()
    const output = { stdout: kept.stdout(), stderr: kept.stderr() }
    if (status === 0) return output
    const detail = cleanProcessDetail(output.stderr || output.stdout)
    throw new OfficeGenerationError(
      failureCode,
      detail ? `Office rendering failed: ${detail}` : 'Office rendering failed.',
    )
  })
}

/** What a program printed, as one short line. */
export const cleanProcessDetail = (output: string): string =>
  output
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
    .replace(/[\s\x00-\x1f\x7f]+/g, ' ')
    .trim()
    .slice(0, MAX_DETAIL_LENGTH)

/** Keeps the start of a stream. The rest is read and dropped, or the program would block on a full pipe. */
function captureHead(stream: Readable): () => string {
  let text = ''
  stream.on('data', (chunk: Buffer) => {
    text += chunk.toString('utf8', 0, Math.max(0, OUTPUT_LIMIT - text.length))
  })
  return () => text
}

/**
 * `soffice` is only a launcher, and its exit says nothing of the program that it started. So the whole group is
 * signalled until the streams have closed. Should they stay open even then, held by a process that left the group, we
 * close our own ends.
 */
function terminate(child: ChildProcess): void {
  const send = (signal: NodeJS.Signals) => signalGroup(child.pid ?? 0, signal) || child.kill(signal)
  const hangUp = () => {
    for (const stream of child.stdio) stream?.destroy()
  }
  send('SIGTERM')
  const timers = [setTimeout(send, GRACE_MS, 'SIGKILL').unref(), setTimeout(hangUp, 2 * GRACE_MS).unref()]
  child.once('close', () => timers.forEach(clearTimeout))
}
