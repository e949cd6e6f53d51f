import { basename } from 'node:path'
import { OWN_PROGRAM, whyClosedToWriting } from '../../../node/own-program.ts'
import { contains } from '../../../node/path-guard/path-guard.ts'
import type { ProcessGroupRegistry } from '../../../node/process-groups.ts'
import { SandboxUnavailableError } from '../../../node/sandbox/confinement.ts'
import type { SandboxConfig } from '../../../shared/daemon/threads.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { ExecDeniedError } from '../../sandbox/denied-programs.ts'
import { type SpawnResult, spawnSandboxed } from '../../sandbox/spawn.ts'
import type { PreparedCommand } from './shell-command.ts'

const MAX_CONCURRENT_COMMANDS_PER_THREAD = 4

export interface CommandRun {
  threadId: string
  sandbox: SandboxConfig
  /** For a command that nobody was asked about: should it write after all, it fails. */
  readOnly: boolean
  /** How long the command may take: less than it asked for where its turn ends sooner. */
  timeoutMs: number
  signal: AbortSignal
  onStdout: (chunk: string) => void
  onStderr: (chunk: string) => void
}

export interface CommandResult {
  success: boolean
  text: string
  /** Absent when nothing ran. */
  spawn?: SpawnResult
}

export type RunCommand = (prepared: PreparedCommand, run: CommandRun) => Promise<CommandResult>

/** Runs prepared commands, a few at a time for each thread; whatever goes wrong is a sentence for the model. */
export function commandRunner(processRegistry: ProcessGroupRegistry): RunCommand {
  const inFlight = new Map<string, number>()
  const count = (threadId: string, change: number) => {
    const running = (inFlight.get(threadId) ?? 0) + change
    if (running > 0) inFlight.set(threadId, running)
    else inFlight.delete(threadId)
  }

  return async function runShellCommand(prepared, { threadId, sandbox, ...run }) {
    const running = inFlight.get(threadId) ?? 0
    if (running >= MAX_CONCURRENT_COMMANDS_PER_THREAD) {
      const text = `This conversation already has ${running} commands running, which is the limit of ${MAX_CONCURRENT_COMMANDS_PER_THREAD}. Wait for one to finish before starting another.`
      return { success: false, text }
    }
    count(threadId, 1)
    try {
      const { writableRoots, readDenylist, execDenylist, userDataDir } = sandbox
      const limits = {
        writableRoots,
        readDenylist,
        writeDenylist: OWN_PROGRAM,
        execDenylist,
        userDataDir,
      }
      // The ladder has let this very command through, its request for the network included.
      const allowUnrestrictedNetwork = prepared.wantsNetwork
      const request = { ...prepared, ...run, ...limits, threadId, allowUnrestrictedNetwork }
      const spawn = await spawnSandboxed(request, processRegistry)
      return { success: spawn.exitCode === 0, text: renderResult(spawn, prepared, run.timeoutMs), spawn }
    } catch (error) {
      return { success: false, text: whyNothingRan(error) }
    } finally {
      count(threadId, -1)
    }
  }
}

function whyNothingRan(error: unknown): string {
  if (error instanceof SandboxUnavailableError) {
    return `Commands cannot run right now because the confinement layer is not available (${error.detail}). Nothing was executed — running without it is not an option.`
  }
  if (error instanceof ExecDeniedError) {
    return `Running "${error.program}" is not permitted: ${error.matched}. This limit cannot be granted for this run.`
  }
  return errMessage(error)
}

/** What the model reads of a command that ran. */
function renderResult(result: SpawnResult, command: PreparedCommand, timeoutMs: number): string {
  const { timedOut, interrupted, exitCode, stdoutTail, stderrTail, violations } = result
  const lines = [`exit code: ${exitCode ?? 'killed'}`]
  if (interrupted) lines.unshift('The command was stopped because the run was interrupted.')
  // Else the model would think that the command hangs.
  const left =
    timeoutMs < command.timeoutMs ? ` The turn had ${Math.floor(timeoutMs / 1000)} s left for it.` : ''
  if (timedOut) lines.unshift(`The command was stopped because it exceeded its time limit.${left}`)
  const closed = exitCode === 0 ? undefined : closedFolder(result, command)
  if (closed !== undefined) lines.unshift(`${whyClosedToWriting(closed)}.`)
  if (stdoutTail) lines.push('stdout:', stdoutTail)
  if (stderrTail) lines.push('stderr:', stderrTail)
  if (violations.length > 0) {
    const blocked = violations.map(({ operation, target }) => `  ${operation} ${target}`)
    lines.push(
      'blocked by confinement:',
      ...blocked,
      'These are hard limits; work within the workspace instead.',
    )
  }
  return lines.join('\n')
}

/** What programs say of a write that was refused, on Linux and on a Mac. */
const WRITE_REFUSED = /EROFS|Read-only file system|EPERM|Operation not permitted/i

/** The folder in which a command seems to have failed because no task may write there: it cannot say so itself. */
function closedFolder(
  { stdoutTail, stderrTail }: SpawnResult,
  { command, cwd }: PreparedCommand,
): string | undefined {
  const printed = `${stdoutTail}\n${stderrTail}`
  if (!WRITE_REFUSED.test(printed)) return undefined
  const isNamed = (folder: string) => `${command}\n${printed}`.includes(basename(folder))
  return OWN_PROGRAM.find(folder => contains(folder, cwd) || (contains(cwd, folder) && isNamed(folder)))
}
