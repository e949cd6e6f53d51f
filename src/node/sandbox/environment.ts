import { join } from 'node:path'
import { homeFolder } from '../home-folder.ts'
import { CURATED_PATH } from './programs.ts'

const ALLOWED_ENV_KEYS = ['HOME', 'TMPDIR', 'LANG', 'LC_ALL', 'TERM', 'USER']

const FORBIDDEN_ENV_PATTERN = /KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL|SENTRY|POSTHOG|STRIPE|ANTHROPIC/i

/** A command's whole environment. Of the daemon's own variables only those listed above are passed on. */
export function childEnv(
  threadId: string,
  scratch: string,
  own: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const environment: Record<string, string> = { PATH: CURATED_PATH, SHELL: '/bin/sh' }
  for (const name of ALLOWED_ENV_KEYS) {
    const value = own[name]
    if (value) environment[name] = value
  }
  environment.HOME ??= homeFolder()
  environment.TMPDIR = scratch
  environment.AGENT_THREAD_ID = threadId
  // None of the names above is forbidden; this check guards against a careless addition to the list.
  const leak = Object.keys(environment).find(name => FORBIDDEN_ENV_PATTERN.test(name))
  if (leak) throw new Error(`env leak: ${leak}`)
  return environment
}

/** Package managers install nothing without a cache that they can write. */
export const cachesIn = (scratch: string): Record<string, string> => ({
  npm_config_cache: join(scratch, 'npm'),
  XDG_CACHE_HOME: join(scratch, 'cache'),
})
