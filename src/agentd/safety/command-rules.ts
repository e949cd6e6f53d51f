/*
 * Judges the simple commands of a command line by fixed tables and answers with a reason, or
 * undefined when there is none. One judgment looks only at program names and says what must never
 * run. The other looks at arguments and pipes too, and gives the reason to show when a person is
 * asked. The two do not call each other, so a caller that needs both answers has to ask for both.
 */
import { baseName, EXEC_DENY_BASENAMES, names } from '../../node/sandbox/programs.ts'
import type { SimpleCommand } from './simple-commands.ts'

const DENIED_PROGRAMS: ReadonlySet<string> = new Set(EXEC_DENY_BASENAMES)

/** Why a command line never runs, if so. */
export function whyForbidden(commands: readonly SimpleCommand[]): string | undefined {
  // The first denied program in the order of the commands is the one named; an empty list finds
  // none.
  const denied = commands.map(({ program }) => baseName(program)).find(name => DENIED_PROGRAMS.has(name))
  return denied && `program "${denied}" launches unsandboxed or privileged work`
}

/** What a command line installs or destroys, for the person who is asked about it. */
export function whyGrave(commands: readonly SimpleCommand[]): string | undefined {
  for (const command of commands) {
    // Destruction is looked at only if the command installs nothing. The first reason ends the
    // search, so "npm ci" followed by "rm -rf a" is reported as an installation only.
    const reason = installation(command) ?? destruction(command)
    if (reason !== undefined) return reason
  }
  return undefined
}

/** Programs with the verbs that install; without verbs, any use does. */
const INSTALLERS: ReadonlyMap<string, readonly string[]> = new Map([
  ['npm', ['install', 'i', 'ci', 'add', 'exec', 'link']],
  ['pnpm', ['install', 'i', 'add', 'dlx']],
  ['yarn', ['install', 'add', 'dlx']],
  ['bun', ['install', 'i', 'add', 'x']],
  ['npx', []],
  ['pip', ['install']],
  ['pip3', ['install']],
  ['uv', ['pip', 'add', 'tool']],
  ['poetry', ['add', 'install']],
  ['gem', ['install']],
  ['cargo', ['install']],
  ['go', ['install', 'get']],
  ['brew', ['install', 'reinstall', 'upgrade', 'tap']],
  ['apt', ['install']],
  ['apt-get', ['install']],
])

/**
 * Compared with whole arguments, so "--ignore-scripts=true" does not match.
 */
const INSTALL_SCRIPT_SWITCHES = names('--unsafe-perm --allow-scripts --ignore-scripts=false')

function installation({ program, args }: SimpleCommand): string | undefined {
  const name = baseName(program)
  const verbs = INSTALLERS.get(name)
  // Not an installer at all, unlike an empty list of verbs, which stands for any use.
  if (verbs === undefined) return undefined
  if (verbs.length === 0) return `\`${name}\` fetches and executes a package`
  const [verb = ''] = args
  if (verbs.includes(verb)) return `\`${name} ${verb}\` installs packages, which is arbitrary code execution`
  // Reached with any other verb, as in "npm rebuild --unsafe-perm"; the switch may stand anywhere
  // among the arguments.
  const enablesScripts = args.some(arg => INSTALL_SCRIPT_SWITCHES.has(arg))
  return enablesScripts ? 'enables install scripts, which run arbitrary code' : undefined
}

/** Matched against a program's name and arguments, joined by blanks. */
const DESTRUCTIVE_PATTERNS: readonly [pattern: RegExp, why: string][] = [
  [/^rm\b.*\s-(?=[a-zA-Z]*[rR])(?=[a-zA-Z]*f)/s, 'recursive forced delete'],
  [/^dd\b.*\bof=/s, 'raw device write'],
  [/^mkfs\b/, 'filesystem creation'],
  [/^diskutil\b/, 'disk management'],
  [/^(shutdown|reboot|halt)\b/, 'host power state'],
  [/^killall\b/, 'mass process termination'],
  [/^git push\b/, 'git push publishes outside the machine'],
  [/^git reset --hard\b/, 'discards uncommitted work irrecoverably'],
  [/^git clean -[a-zA-Z]*[dfx]/, 'deletes untracked files'],
  [/^find\b.*\s-delete\b/s, 'bulk delete'],
  [/^chmod -R\b/, 'recursive permission change'],
  [/^chown -R\b/, 'recursive ownership change'],
  [/^xattr -[a-zA-Z]*d/, 'quarantine attribute removal'],
  [/^codesign\b/, 'code signing'],
]

const DOWNLOADERS = names('curl wget')
const INTERPRETERS = names('sh bash zsh python python3')

function destruction({ program, args, pipedFrom = '' }: SimpleCommand): string | undefined {
  const name = baseName(program)
  // In "curl u | sh" neither program is in the patterns below; only the pair gives it away.
  if (INTERPRETERS.has(name) && DOWNLOADERS.has(baseName(pipedFrom))) return 'pipe-to-shell from the network'
  // The bare name comes first because the patterns are anchored to it: "/bin/rm -fr a" becomes "rm
  // -fr a".
  const text = [name, ...args].join(' ')
  return DESTRUCTIVE_PATTERNS.find(([pattern]) => pattern.test(text))?.[1]
}
