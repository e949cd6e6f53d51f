import { join } from 'node:path'
import { contains } from '../path-guard/path-guard.ts'
import { developerEnvironment } from './macos/developer-tools.ts'
import type { ProfileInput } from './policy.ts'
import { CURATED_PATH } from './programs.ts'

const ALLOWED_ENV_KEYS = ['LANG', 'TERM', 'USER']

/** A folder with settings that we make for PHP. */
export const MORE_PHP_SETTINGS = '/etc/php-in-sandbox'

const FORBIDDEN_ENV_PATTERN = /KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL|SENTRY|POSTHOG|STRIPE|ANTHROPIC/i

/** A confined program's whole environment. Of our own variables only those listed above are passed on. */
export function environmentOf(
  policy: ProfileInput,
  own: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const { program, readOnly, cwd, writableRoots, homeDir, tmpDir, developerFolder } = policy
  const environment: Record<string, string> = {
    PATH: CURATED_PATH,
    SHELL: '/bin/sh',
    HOME: homeDir,
    TMPDIR: tmpDir,
    // Java does not heed TMPDIR.
    JAVA_TOOL_OPTIONS: `-Djava.io.tmpdir="${tmpDir}"`,
    // Where people write a decimal comma, awk and its like would else read "12.50" as 12.
    LC_NUMERIC: 'C',
    // Besides the usual folder, which the empty name in front stands for.
    PHP_INI_SCAN_DIR: `:${MORE_PHP_SETTINGS}`,
    ...(developerFolder && developerEnvironment(developerFolder, CURATED_PATH)),
  }
  // The profile hides git's settings and each `.env`. Git and Expo stop at a file that they see but may not read.
  if (process.platform === 'darwin') {
    environment.GIT_CONFIG_NOSYSTEM = '1'
    environment.EXPO_NO_DOTENV = '1'
    // The profile lets Rails' parallel tests serve a local socket but not connect to it, and they would wait for ever.
    environment.PARALLEL_WORKERS = '1'
  }
  // Else npm goes on trying for more than a minute.
  if (!policy.allowUnrestrictedNetwork) environment.npm_config_fetch_retries = '0'
  // Git fetches what a partial clone lacks, even while it only reads, by a program that the repository names. Our own
  // git may write to the person's repository, where that program could leave a hook.
  if (readOnly || program === 'git') {
    environment.GIT_NO_LAZY_FETCH = '1'
    // For a git of before 2.45, which does not know that variable. If none were named here, a protocol without a name
    // would be allowed, and a repository can name an alias that runs for it. No alias has this character in its name.
    environment.GIT_ALLOW_PROTOCOL = '_'
  }
  // Else Linux's C library gives memory back to the system after each object that git compresses, and asks for it again:
  // that was most of the time of a commit of 14,000 small files.
  if (program === 'git') environment.MALLOC_TOP_PAD_ = `${1024 ** 2}`
  for (const name of ALLOWED_ENV_KEYS) {
    const value = own[name]
    if (value) environment[name] = value
  }
  // Says the same as LC_ALL, which would prevail over LC_NUMERIC.
  if (own.LC_ALL) environment.LANG = own.LC_ALL
  // Commands are written in UTF-8. In some older Chinese and Japanese locales bash takes a quotation mark for a part of a
  // letter, and what was judged as a text runs as a command. Without any locale, as some terminals on a Mac leave it, "ü"
  // counts as two letters. Not every Mac has C.UTF-8.
  const isUtf8 = /utf-?8/i.test(environment.LANG ?? '')
  if (!isUtf8) environment.LC_CTYPE = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8'
  // None of the names above is forbidden; this check guards against a careless addition to the list.
  const leak = Object.keys(environment).find(name => FORBIDDEN_ENV_PATTERN.test(name))
  if (leak) throw new Error(`env leak: ${leak}`)
  const reachesHome = [cwd, ...writableRoots].some(root => contains(root, homeDir))
  return reachesHome ? environment : { ...environment, ...insteadOfHome(tmpDir) }
}

/**
 * What programs otherwise write in the home folder. Without a cache package managers install nothing, and without a
 * folder for their settings LibreOffice and many a project's generator end.
 */
const insteadOfHome = (scratch: string): Record<string, string> => ({
  npm_config_cache: join(scratch, 'npm'),
  XDG_CACHE_HOME: join(scratch, 'cache'),
  // On a Mac Go does not heed the variable above, and builds nothing without a cache.
  GOCACHE: join(scratch, 'cache/go-build'),
  XDG_CONFIG_HOME: scratch,
  TEXMFVAR: join(scratch, 'texmf'),
  // For its telemetry Expo stores an identifier in the home folder, and ends where it cannot.
  EXPO_NO_TELEMETRY: '1',
})
