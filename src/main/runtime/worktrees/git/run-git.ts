import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { OWN_PROGRAM } from '../../../../node/own-program.ts'
import { policyOf } from '../../../../node/sandbox/policy.ts'
import { sandboxedProgram } from '../../../../node/sandbox/sandboxed-program.ts'
import { withScratchFolder } from '../../../../node/sandbox/scratch-folder.ts'
import { type SandboxedShell, type ShellResult, startShell } from './sandboxed-shell.ts'

const MAX_FAILURE_LENGTH = 2000

export type GitSetting = readonly [key: string, value: string]

/** The events of the commands that we run. */
const HOOK_EVENTS = [
  ...['reference-transaction', 'post-checkout', 'post-index-change', 'post-rewrite'],
  ...['pre-commit', 'prepare-commit-msg', 'commit-msg', 'post-commit'],
]

const SETTINGS: GitSetting[] = [
  // The person's hooks and signer need what the sandbox does not have.
  ['core.hooksPath', '/dev/null'],
  // From git 2.54 on, a repository can also name hooks in its settings.
  ...HOOK_EVENTS.map((event): GitSetting => [`hook.${event}.enabled`, 'false']),
  ['commit.gpgSign', 'false'],
  ['log.showSignature', 'false'],
  ['core.fsmonitor', 'false'],
  // Housekeeping forgets worktrees that it does not see, and in the sandbox it does not see the person's own.
  ['maintenance.auto', 'false'],
  ['gc.auto', '0'],
  ['submodule.recurse', 'false'],
  // A part of the index would lie in another file.
  ['core.splitIndex', 'false'],
  // A repository can name a program here that lists the references of one from which it borrows objects.
  ['core.alternateRefsCommand', 'true'],
  // Else git may run an alias of the repository in place of a command that it does not find.
  ['help.autoCorrect', '0'],
]

export interface GitOptions {
  /** The exit codes that are answers and not failures. */
  accept?: number[]
  env?: Record<string, string>
  settings?: GitSetting[]
}

/** Runs git in one folder. */
export type Git = (args: string[], options?: GitOptions) => Promise<ShellResult>

export interface GitSandbox {
  shell: SandboxedShell
  gitIn(folder: string, env?: Record<string, string>): Git
  /** Is removed with the sandbox. */
  scratch: string
  /** A folder in there for a git that leaves the repository as it is, with an empty one for its new objects. */
  apart: string
}

export interface GitReach {
  /** The repository's, where git looks at the files of a task, and so runs the filters that the repository names. */
  gitFolder?: string
  /** Git starts in the first. */
  writableRoots: readonly [string, ...string[]]
  readableRoots?: readonly string[]
  /** Closes the writable roots to writing as well. */
  readOnly?: boolean
  /**
   * Where git-lfs stores what files hold, which it does even to tell whether one has changed. By default that goes with
   * the sandbox.
   */
  lfsStorage?: string
}

/**
 * Does some work with a git that reaches nothing but these folders, and has no network. A repository decides what git
 * does: its settings name programs, and its files lead to other folders. Whoever unpacked it, or misled the agent that
 * wrote them, must get no further than a command of that agent.
 */
export function withGit<T>(folders: GitReach, work: (sandbox: GitSandbox) => Promise<T>): Promise<T> {
  return withScratchFolder(async scratch => {
    const reach = {
      program: 'git',
      cwd: folders.writableRoots[0],
      readOnly: false,
      ...folders,
      readDenylist: [],
      writeDenylist: OWN_PROGRAM,
      execDenylist: [],
      userDataDir: '',
      allowUnrestrictedNetwork: false,
    } as const
    // Before a program in the sandbox could put a link in their place.
    const apart = join(scratch, 'apart')
    await mkdir(join(apart, 'objects'), { recursive: true })
    const program = await sandboxedProgram(await policyOf(reach, scratch), ['/bin/sh'])
    const lfs: GitSetting = ['lfs.storage', folders.lfsStorage ?? join(scratch, 'lfs')]
    const shell = startShell({ ...program, env: { ...program.env, ...environmentOfGit([...SETTINGS, lfs]) } })
    const gitIn =
      (folder: string, repository?: Record<string, string>): Git =>
      async (args, { accept = [0], env, settings = [] } = {}) => {
        const line = [
          ...Object.entries({ ...repository, ...env }).map(([name, value]) => `${name}=${quoted(value)}`),
          ...['git', '-C', folder, ...settings.flatMap(setting => ['-c', setting.join('=')]), ...args].map(
            quoted,
          ),
        ]
        const result = await shell.run(line.join(' ')).catch(error => {
          throw new Error(`Git could not run: ${error.message}`)
        })
        if (!accept.includes(result.exitCode)) throw new Error(conciseGitFailure(result))
        return result
      }
    try {
      return await work({ gitIn, scratch, apart, shell })
    } finally {
      await shell.end()
    }
  })
}

/** For the whole shell, so that no git in there goes without. */
const environmentOfGit = (settings: readonly GitSetting[]) => ({
  // Else a mere look at the status locks the index, under the hands of a task that still works there.
  GIT_OPTIONAL_LOCKS: '0',
  // Some failures are known by git's words, which it otherwise says in the person's language.
  LANGUAGE: 'en',
  // How git hands on to other gits what `-c` sets. GIT_CONFIG_COUNT does the same, but only from git 2.31 on.
  GIT_CONFIG_PARAMETERS: settings.map(setting => quoted(setting.join('='))).join(' '),
})

/** Runs shell commands in a folder of their own choice, up to the first that fails. */
export async function runSteps({ shell }: GitSandbox, steps: readonly string[]): Promise<void> {
  const { exitCode, stderr } = await shell.run(`(${steps.join(' && ')})`)
  if (exitCode !== 0) throw new Error(stderr.trim())
}

/** The output of a command that prints one value. */
export const gitValue = async (git: Git, args: string[], options?: GitOptions): Promise<string> =>
  (await git(args, options)).stdout.replace(/\n$/, '')

export const gitLines = async (git: Git, args: string[]): Promise<string[]> =>
  (await git(args)).stdout.split('\n').filter(Boolean)

function conciseGitFailure({ exitCode, stdout, stderr }: ShellResult): string {
  const text = stderr.trim() || stdout.trim() || `Git exited with code ${exitCode}`
  return text.length > MAX_FAILURE_LENGTH ? `${text.slice(0, MAX_FAILURE_LENGTH)}…` : text
}

/** The variables that have git write new objects to a folder apart, and read the repository's too. */
export const objectsApart = (folder: string, commonGitDir: string) => ({
  GIT_OBJECT_DIRECTORY: folder,
  // Quoted, since a plain list is split at colons.
  GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(join(commonGitDir, 'objects')),
})

export const quoted = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`
