/*
 * Turns the arguments of a shell call into a prepared command, without running it. The working
 * folder is settled first, through the path guard, because the tokens, the kind of action and the
 * operand paths are all worked out against it. A refused or missing folder therefore throws before
 * anything else is derived.
 */
import { resolve } from 'node:path'
import * as z from 'zod'
import { isFolder } from '../../../node/is-folder.ts'
import { accepted } from '../../../node/path-guard/path-guard.ts'
import { baseName } from '../../../node/sandbox/programs.ts'
import type { ActionKind } from '../../../shared/daemon/thread-items.ts'
import { classifyShellCommand } from '../../safety/command-action.ts'
import { normalizeArgv, tokenizeCommand } from '../../safety/command-tokens.ts'
import { repositoryRunsPrograms } from '../../safety/repository-programs.ts'
import { simpleCommands } from '../../safety/simple-commands.ts'
import type { ToolContext } from '../../safety/tool-context.ts'
import { type Operands, resolveOperands } from './command-operands.ts'

const SHELL_DEFAULT_TIMEOUT_MS = 120_000

/**
 * Being strict, it rejects a key that is not listed. A call without timeout_ms gets 120 seconds,
 * within the allowed range of 1 to 600 seconds.
 */
export const ShellCommandArgs = z.strictObject({
  cmd: z.string().min(1),
  workdir: z.string().optional(),
  timeout_ms: z.int().min(1000).max(600_000).optional(),
  login: z.boolean().optional(),
  /** Has the model think about why; nothing reads it. */
  justification: z.string().optional(),
  /** Only "network" asks for anything; the workspace is open to every command. */
  sandbox_permissions: z.array(z.enum(['read-workspace', 'write-workspace', 'network'])).optional(),
})
export type ShellCommandArgs = z.infer<typeof ShellCommandArgs>

export interface PreparedCommand extends Operands {
  /** The command line as the model wrote it. */
  command: string
  argvTokens: string[]
  cwd: string
  action: ActionKind
  timeoutMs: number
  login: boolean
  wantsNetwork: boolean
}

/** Throws when the working folder is refused or is none. */
export async function prepareShellCommand(
  input: ShellCommandArgs,
  { cwd: root, guard }: ToolContext,
): Promise<PreparedCommand> {
  const command = input.cmd
  // Without a workdir this is the root itself. An absolute workdir replaces the root and ".."
  // climbs out of it, so the guard has to judge the resolved path.
  const { path: cwd } = accepted(await guard.validate(resolve(root, input.workdir ?? ''), root, 'read'))
  // A shell that cannot start there says nothing at all.
  if (!(await isFolder(cwd))) throw new Error(`The command did not run: ${cwd} is not a folder.`)
  return {
    command,
    argvTokens: normalizeArgv(tokenizeCommand(command), cwd),
    cwd,
    action: await actionOf(command, cwd),
    ...(await resolveOperands(command, cwd, guard)),
    timeoutMs: input.timeout_ms ?? SHELL_DEFAULT_TIMEOUT_MS,
    login: input.login ?? false,
    wantsNetwork: input.sandbox_permissions?.includes('network') ?? false,
  }
}

async function actionOf(command: string, cwd: string): Promise<ActionKind> {
  const action = classifyShellCommand(command)
  const [first] = simpleCommands(command)
  const isHarmlessGit = baseName(first?.program ?? '') === 'git' && (action === 'read' || action === 'search')
  // The repository is examined only for git that would count as reading or searching. If it names
  // programs for git to run, even "git status" becomes unknown.
  return isHarmlessGit && (await repositoryRunsPrograms(cwd)) ? 'unknown' : action
}
