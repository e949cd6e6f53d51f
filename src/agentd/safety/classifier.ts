import { canonicalActionFingerprint } from '../../node/action-fingerprint.ts'
import { contains, isCredentialShaped, isDeferredExecution } from '../../node/path-guard/path-guard.ts'
import { baseName, EXEC_DENY_BASENAMES } from '../../node/sandbox/programs.ts'
import type { ActionKind } from '../../shared/daemon/thread-items.ts'
import type { ActionClassification } from '../contracts.ts'
import { LONGEST_HARMLESS_COMMAND } from './command-action.ts'

export interface ActionPolicy {
  readableRoots: readonly string[]
  writableRoots: readonly string[]
  readDenylist: readonly string[]
}

export interface ClassifierInput {
  tool: string
  argvTokens: readonly string[]
  /** The command line as the model wrote it. */
  command?: string
  /** What the command does. */
  commandAction?: ActionKind
  /** Stands for the whole action in the fingerprint: the preview of a patch. */
  actionText?: string
  cwd: string
  /** As the path guard resolved them, refused ones included. */
  readPaths?: readonly string[]
  writePaths?: readonly string[]
  networkRequested?: boolean
  lowRiskPatch?: boolean
  policy: ActionPolicy
}

/** Places a call on the safety ladder. Looks at nothing but its argument, and refuses by rung 3, never by throwing. */
export function classifyCall(input: ClassifierInput): ActionClassification {
  const { tool, policy, readPaths = [], writePaths = [] } = input
  const outside = (paths: readonly string[], roots: readonly string[]) =>
    paths.filter(path => !roots.some(root => contains(root, path)))
  const facts = {
    action: input.commandAction ?? toolAction(tool),
    deferredExecutionPaths: writePaths.filter(isDeferredExecution),
    outsideRootPaths: [
      ...outside(readPaths, policy.readableRoots),
      ...outside(writePaths, policy.writableRoots),
    ],
  }
  const [rung, reason] = judge(input, facts)
  return { fingerprint: fingerprintOf(input), ...facts, rung, terminal: rung === 3, reason }
}

type Facts = Pick<ActionClassification, 'action' | 'deferredExecutionPaths' | 'outsideRootPaths'>

/** The first rule that applies decides, so that the gravest reason is the one that is told. */
function judge(input: ClassifierInput, facts: Facts): [ActionClassification['rung'], string] {
  const { action, deferredExecutionPaths, outsideRootPaths } = facts
  // Tools without a command line are judged by their paths as if these were one.
  const command = input.command ?? input.argvTokens.join(' ')
  const paths = [...(input.readPaths ?? []), ...(input.writePaths ?? [])]

  const forbidden =
    forbiddenPath(paths, input.policy.readDenylist) ??
    forbiddenProgram(input.argvTokens) ??
    NEVER_PATTERNS.find(({ pattern }) => pattern.test(command))?.why
  if (forbidden !== undefined) return [3, forbidden]
  if (outsideRootPaths.length > 0) {
    return [3, `reaches outside every workspace root: ${outsideRootPaths.join(', ')}`]
  }

  if (input.networkRequested) {
    return [2, 'requests destination-unrestricted outbound network access for this command']
  }
  if (deferredExecutionPaths.length > 0) {
    const list = deferredExecutionPaths.join(', ')
    return [2, `writes to a deferred-execution path, which later runs unsandboxed as you: ${list}`]
  }
  const systemPath = paths.find(path => LIBRARY_PATHS.test(path))
  if (systemPath !== undefined) return [2, `touches a system or removable location: ${systemPath}`]
  const grave = detectInstall(input.argvTokens) ?? destruction(command)
  if (grave !== undefined) return [2, grave]
  if (input.tool === 'apply_patch' && !input.lowRiskPatch) {
    return [2, 'patch exceeds the automatic-edit envelope']
  }
  if (input.tool === 'shell_command' && (action === 'write' || action === 'unknown')) {
    return [2, `${action} shell commands require a person`]
  }

  if (action === 'write' || input.writePaths?.length) return [1, 'writes inside a workspace root']
  return [0, `${action} inside a workspace root`]
}

function forbiddenPath(paths: readonly string[], readDenylist: readonly string[]): string | undefined {
  for (const path of paths) {
    if (isCredentialShaped(path)) return `credential-shaped path ${path}`
    const denied = readDenylist.find(entry => contains(entry, path))
    if (denied !== undefined) return `path is inside the denied subtree ${denied}`
  }
  return undefined
}

const DENIED_PROGRAMS: ReadonlySet<string> = new Set(EXEC_DENY_BASENAMES)

function forbiddenProgram(argvTokens: readonly string[]): string | undefined {
  const program = argvTokens.map(baseName).find(name => DENIED_PROGRAMS.has(name))
  return program && `program "${program}" launches unsandboxed or privileged work`
}

interface Pattern {
  pattern: RegExp
  why: string
}

/** Matched against the whole command text, quoted words included. */
const NEVER_PATTERNS: readonly Pattern[] = [
  { pattern: /\bsandbox-exec\b/, why: 'disabling or re-scoping the sandbox' },
  { pattern: /\blaunchctl\b/, why: 'installing or controlling a launch agent' },
  { pattern: /\bosascript\b|\bautomator\b/, why: 'Apple Events and the scripting bridge' },
  { pattern: /\bsecurity\s+(find|dump|add|unlock|export)/, why: 'reading the keychain' },
  { pattern: /\bcsrutil\b|\bspctl\b/, why: 'disabling platform integrity protections' },
  { pattern: /\b(crontab|at)\s/, why: 'installing a scheduled job' },
  { pattern: /\bdefaults\s+write\s+com\.apple\./, why: 'system preference mutation' },
  { pattern: /\/Library\/LaunchAgents|\/Library\/LaunchDaemons/, why: 'launch agent path' },
  { pattern: /\bopen\s+-[aebn]|\bopen\s+[^-]/, why: 'opening a file with a registered handler' },
]

const PIPE_TO_SHELL = 'pipe-to-shell from the network'

const DESTRUCTIVE_PATTERNS: readonly Pattern[] = [
  { pattern: /\brm\b[^|;&]*\s-(?=[a-zA-Z]*[rR])(?=[a-zA-Z]*f)/, why: 'recursive forced delete' },
  { pattern: /\bdd\b[^|;&]*\bof=/, why: 'raw device write' },
  { pattern: /\bmkfs(\.|\b)/, why: 'filesystem creation' },
  { pattern: /\bdiskutil\b/, why: 'disk management' },
  { pattern: /\b(shutdown|reboot|halt)\b/, why: 'host power state' },
  { pattern: /\bkillall\b/, why: 'mass process termination' },
  { pattern: /\bgit\s+push\b/, why: 'git push publishes outside the machine' },
  { pattern: /\bgit\s+reset\s+--hard\b/, why: 'discards uncommitted work irrecoverably' },
  { pattern: /\bgit\s+clean\s+-[a-zA-Z]*[dfx]/, why: 'deletes untracked files' },
  { pattern: /\bfind\b[^|;&]*-delete\b/, why: 'bulk delete' },
  { pattern: /\bcurl\b[^|]*\|\s*(sudo\s+)?(sh|bash|zsh|python3?)\b/, why: PIPE_TO_SHELL },
  { pattern: /\bwget\b[^|]*\|\s*(sudo\s+)?(sh|bash|zsh|python3?)\b/, why: PIPE_TO_SHELL },
  { pattern: /\bchmod\s+-R\b/, why: 'recursive permission change' },
  { pattern: /\bchown\s+-R\b/, why: 'recursive ownership change' },
  { pattern: /\bxattr\s+-[a-zA-Z]*d/, why: 'quarantine attribute removal' },
  { pattern: /\bcodesign\b/, why: 'code signing' },
]

/**
 * Looks only at the start of a long command: some patterns take quadratic time, which would block all tasks. That is
 * safe, since a command this long goes to the person anyway.
 */
const destruction = (command: string): string | undefined => {
  const judged = command.slice(0, LONGEST_HARMLESS_COMMAND)
  return DESTRUCTIVE_PATTERNS.find(({ pattern }) => pattern.test(judged))?.why
}

/** In the home folder as well as at the top. */
const LIBRARY_PATHS = /\/Library(\/|$)|\/Volumes(\/|$)|\.keychain|\/System(\/|$)/

/** Programs with the verbs that install; without verbs, any use does. */
const INSTALL_MATCHERS: ReadonlyMap<string, readonly string[]> = new Map([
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

const INSTALL_SCRIPT_SWITCHES = ['--unsafe-perm', '--allow-scripts', '--ignore-scripts=false']

/** Why the command installs something, if it does. */
function detectInstall(argvTokens: readonly string[]): string | undefined {
  for (const [at, token] of argvTokens.entries()) {
    const program = baseName(token)
    const verbs = INSTALL_MATCHERS.get(program)
    if (verbs?.length === 0) return `\`${program}\` fetches and executes a package`
    const verb = argvTokens[at + 1] ?? ''
    if (verbs?.includes(verb)) {
      return `\`${program} ${verb}\` installs packages, which is arbitrary code execution`
    }
  }
  const enablesScripts = INSTALL_SCRIPT_SWITCHES.some(option => argvTokens.includes(option))
  return enablesScripts ? 'enables install scripts, which run arbitrary code' : undefined
}

function toolAction(tool: string): ActionKind {
  switch (tool) {
    case 'read_file':
      return 'read'
    case 'search':
      return 'search'
    case 'list_dir':
      return 'list'
    case 'apply_patch':
      return 'write'
    default:
      return 'unknown'
  }
}

function fingerprintOf(input: ClassifierInput): string {
  const { tool, argvTokens, cwd, actionText = input.command, readPaths, writePaths, networkRequested } = input
  return canonicalActionFingerprint({
    tool,
    argvTokens,
    cwd,
    actionText,
    readPaths,
    writePaths,
    networkRequested,
  })
}
