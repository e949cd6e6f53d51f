import { canonicalActionFingerprint } from '../../node/action-fingerprint.ts'
import { whyClosedToWriting } from '../../node/own-program.ts'
import { contains, isCredentialShaped, looksLikePrivateKey } from '../../node/path-guard/path-guard.ts'
import type { ActionKind, LocalToolCallItem } from '../../shared/daemon/thread-items.ts'
import type { ActionClassification } from '../contracts.ts'
import { whyForbidden, whyGrave } from './command-rules.ts'
import { simpleCommands } from './simple-commands.ts'

export interface ActionPolicy {
  readableRoots: readonly string[]
  writableRoots: readonly string[]
  readDenylist: readonly string[]
  writeDenylist: readonly string[]
  /** The system's own folders that lie below a root. */
  systemFolders: readonly string[]
}

type ClassifiedTool = LocalToolCallItem['tool'] | 'apply_patch' | 'shell_command'

/** What each tool does. Of a command, its words tell more. */
const TOOL_ACTIONS: Record<ClassifiedTool, ActionKind> = {
  read_file: 'read',
  search: 'search',
  list_dir: 'list',
  apply_patch: 'write',
  shell_command: 'unknown',
}

export interface ClassifierInput {
  tool: ClassifiedTool
  argvTokens: readonly string[]
  /** The command line as the model wrote it. Other tools have none, and are judged by their paths alone. */
  command?: string
  /** What the command does. */
  commandAction?: ActionKind
  /** Stands for the whole action in the fingerprint: the preview of a patch. */
  actionText?: string
  cwd: string
  /** As the path guard resolved them, refused ones included. */
  readPaths?: readonly string[]
  writePaths?: readonly string[]
  /** Those among the written paths that later run as the person. */
  deferredExecutionPaths?: readonly string[]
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
    action: input.commandAction ?? TOOL_ACTIONS[tool],
    deferredExecutionPaths: [...(input.deferredExecutionPaths ?? [])],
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
  const commands = simpleCommands(input.command ?? '')
  const paths = [...(input.readPaths ?? []), ...(input.writePaths ?? [])]

  const forbidden = forbiddenPath(paths, input.policy.readDenylist) ?? whyForbidden(commands)
  if (forbidden !== undefined) return [3, forbidden]
  if (outsideRootPaths.length > 0) {
    return [3, `reaches outside every workspace root: ${outsideRootPaths.join(', ')}`]
  }
  const closed = input.policy.writeDenylist.find(folder =>
    input.writePaths?.some(path => contains(folder, path)),
  )
  if (closed !== undefined) return [3, whyClosedToWriting(closed)]

  if (input.networkRequested) {
    return [2, 'requests destination-unrestricted outbound network access for this command']
  }
  if (deferredExecutionPaths.length > 0) {
    const list = deferredExecutionPaths.join(', ')
    return [2, `writes to a deferred-execution path, which later runs unsandboxed as you: ${list}`]
  }
  const systemPath = paths.find(path => isSystemPath(path, input.policy.systemFolders))
  if (systemPath !== undefined) return [2, `touches a system or removable location: ${systemPath}`]
  const grave = whyGrave(commands)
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
    if (isCredentialShaped(path)) {
      return looksLikePrivateKey(path) ? `${path} looks like a private key` : `credential-shaped path ${path}`
    }
    const denied = readDenylist.find(entry => contains(entry, path))
    if (denied !== undefined) return `path is inside the denied subtree ${denied}`
  }
  return undefined
}

const isSystemPath = (path: string, systemFolders: readonly string[]): boolean =>
  path.includes('.keychain') || systemFolders.some(folder => contains(folder, path))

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
