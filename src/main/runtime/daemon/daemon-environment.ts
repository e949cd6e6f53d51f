/*
 * Puts together the variables that the daemon is started with: our folders, the fixture mode and
 * the switches which that mode lets through, all handed to `buildAgentdEnv` along with the given
 * environment.
 */
import { buildAgentdEnv } from '../../agent/agentd-environment.ts'
import type { PathResolver } from '../../paths/index.ts'

/** Passed on only in fixture mode, in which scripted turns take the model's place. */
const FIXTURE_SWITCHES = [
  'ORVO_FIXTURE_HOLD_AFTER_REASONING',
  'ORVO_AGENT_FIXTURE',
  'ORVO_E2E_BROWSER_URL',
  'ORVO_E2E_WORKTREE_REPO',
  'ORVO_GUARDIAN_FIXTURE',
]

export function daemonEnvironment(
  env: NodeJS.ProcessEnv,
  paths: PathResolver,
  devFixtures: boolean,
): Record<string, string> {
  const switches = ['ORVO_FIXTURE_STREAM_MS', ...(devFixtures ? FIXTURE_SWITCHES : [])]
  // A switch that is unset or empty is not added at all.
  return buildAgentdEnv(env, {
    ORVO_ROLLOUTS_DIR: paths.rollouts,
    ORVO_RUNTIME_STATE_DIR: paths.runtimeDir,
    ORVO_JOURNAL_DIR: paths.changeJournal,
    ORVO_DEV_FIXTURES: devFixtures ? '1' : '0',
    ...Object.fromEntries(switches.flatMap(name => (env[name] ? [[name, env[name]]] : []))),
  })
}
