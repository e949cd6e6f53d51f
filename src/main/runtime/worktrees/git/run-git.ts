import { execFile } from 'node:child_process'
import { childEnvironment } from '../../../../node/child-environment.ts'

const TIMEOUT_MS = 30_000
const MAX_GIT_OUTPUT_BYTES = 4 * 1024 * 1024
const MAX_FAILURE_LENGTH = 2000

export type GitSetting = readonly [key: string, value: string]

/** Each keeps git from starting a program: a hook, a signer, a monitor, housekeeping, git in a submodule. */
const NO_PROGRAMS: GitSetting[] = [
  ['core.hooksPath', '/dev/null'],
  ['commit.gpgSign', 'false'],
  ['log.showSignature', 'false'],
  ['core.fsmonitor', 'false'],
  ['maintenance.auto', 'false'],
  ['submodule.recurse', 'false'],
]

const GIT_ENVIRONMENT = {
  GIT_TERMINAL_PROMPT: '0',
  GCM_INTERACTIVE: 'Never',
  GIT_EDITOR: 'true',
  GIT_SEQUENCE_EDITOR: 'true',
  GIT_MERGE_AUTOEDIT: 'no',
  GIT_PAGER: 'cat',
  // Else a mere look at the status locks the index, under the hands of a task that still works there.
  GIT_OPTIONAL_LOCKS: '0',
  // A partial clone would fetch what it lacks, through whichever transport program its settings name.
  GIT_ALLOW_PROTOCOL: '',
}

interface GitResult {
  exitCode: number
  stdout: string
  stderr: string
}

export interface GitOptions {
  /** The exit codes that are answers and not failures. */
  accept?: number[]
  env?: Record<string, string>
  settings?: GitSetting[]
  maxOutputBytes?: number
}

/** Runs git in one folder. */
export type Git = (args: string[], options?: GitOptions) => Promise<GitResult>

/**
 * Git without a shell, a prompt or a hook. Good as it is for commands that read only references and settings; those
 * that touch files need `guardedGit`.
 */
export const gitIn =
  (folder: string, overrides: GitSetting[] = []): Git =>
  async (args, { accept = [0], env, settings = [], maxOutputBytes = MAX_GIT_OUTPUT_BYTES } = {}) => {
    // These three would point git at another repository than the folder's.
    const { GIT_DIR, GIT_WORK_TREE, GIT_INDEX_FILE, ...inherited } = childEnvironment()
    const configured = asEnvironment([...NO_PROGRAMS, ...overrides, ...settings])
    const result = await new Promise<GitResult>((resolve, reject) => {
      execFile(
        'git',
        ['-C', folder, ...args],
        {
          cwd: folder,
          env: { ...inherited, ...GIT_ENVIRONMENT, ...configured, ...env },
          timeout: TIMEOUT_MS,
          maxBuffer: maxOutputBytes,
        },
        (error, stdout, stderr) => {
          const exitCode = error ? error.code : 0
          if (typeof exitCode === 'number') resolve({ exitCode, stdout, stderr })
          else reject(new Error(`Git could not run: ${error?.message}`))
        },
      )
    })
    if (!accept.includes(result.exitCode)) throw new Error(conciseGitFailure(result))
    return result
  }

/** The output of a command that prints one value. */
export const gitValue = async (git: Git, args: string[], options?: GitOptions): Promise<string> =>
  (await git(args, options)).stdout.replace(/\n$/, '')

export const gitLines = async (git: Git, args: string[]): Promise<string[]> =>
  (await git(args)).stdout.split('\n').filter(Boolean)

function conciseGitFailure({ exitCode, stdout, stderr }: GitResult): string {
  const text = stderr.trim() || stdout.trim() || `Git exited with code ${exitCode}`
  return text.length > MAX_FAILURE_LENGTH ? `${text.slice(0, MAX_FAILURE_LENGTH)}…` : text
}

/** Not as "-c key=value": git splits that at the first "=", and the name of a filter may hold one. */
const asEnvironment = (settings: GitSetting[]): Record<string, string> =>
  Object.fromEntries([
    ['GIT_CONFIG_COUNT', String(settings.length)],
    ...settings.flatMap(([key, value], index) => [
      [`GIT_CONFIG_KEY_${index}`, key],
      [`GIT_CONFIG_VALUE_${index}`, value],
    ]),
  ])
