import { hash } from 'node:crypto'
import { resolve } from 'node:path'

/** All that makes one action of the agent different from another. */
export interface FingerprintedAction {
  tool: string
  argvTokens: readonly string[]
  cwd: string
  /** The command line, or the preview of a patch. */
  actionText?: string
  readPaths?: readonly string[]
  writePaths?: readonly string[]
  networkRequested?: boolean
}

/**
 * The 64 hexadecimal digits that tie an approval to exactly one action. The daemon sends them, the main process
 * makes them again from what it was sent, and stored approvals keep them: the record's members and their order
 * are a format.
 */
export function canonicalActionFingerprint(action: FingerprintedAction): string {
  const { tool, argvTokens, cwd, actionText, readPaths = [], writePaths = [], networkRequested } = action
  const record = {
    tool,
    argv: argvTokens,
    cwd: resolve(cwd),
    actionTextHash: actionText === undefined ? null : sha256Hex(actionText),
    reads: [...readPaths].sort(),
    writes: [...writePaths].sort(),
    host: null,
    method: null,
    agentData: null,
    networkRequested: networkRequested ?? false,
  }
  return sha256Hex(JSON.stringify(record))
}

const sha256Hex = (text: string): string => hash('sha256', text)
