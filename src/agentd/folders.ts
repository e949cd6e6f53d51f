import { mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

/** Where the daemon keeps what outlives it. */
export interface DaemonFolders {
  readonly rollouts: string
  /** What a crashed daemon left running is recorded here. */
  readonly runtimeState: string
  /** Made by the change journal itself, at its first change. */
  readonly journal: string
}

export function prepareFolders(env: NodeJS.ProcessEnv, cwd: string): DaemonFolders {
  const rollouts = resolve(cwd, env.ORVO_ROLLOUTS_DIR || '.orvo-rollouts')
  const beside = (name: string) => join(dirname(rollouts), name)
  const folders = {
    rollouts,
    runtimeState: resolve(cwd, env.ORVO_RUNTIME_STATE_DIR || beside('runtime-state')),
    journal: resolve(cwd, env.ORVO_JOURNAL_DIR || beside('change-journal')),
  }
  for (const folder of [folders.rollouts, folders.runtimeState]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  }
  return folders
}
