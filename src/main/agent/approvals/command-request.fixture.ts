/*
 * Builds a complete command request for tests from one command line, with overrides merged in
 * before the fingerprint is computed.
 */
import { canonicalActionFingerprint } from '../../../node/action-fingerprint.ts'
import type { CommandApprovalRequest } from '../../../shared/tasks/approvals.ts'

/** What the daemon asks about a sandboxed command in the thread of the test task "a". */
export function commandRequest(line: string, more: Partial<CommandApprovalRequest> = {}) {
  const facts = {
    command: line,
    argvTokens: line.split(' '),
    readPaths: [],
    writePaths: ['/work/b', '/work/a'],
    cwd: '/work',
    networkRequested: false,
    ...more,
  }
  // The facts are spread last, so an override also replaces the fixed values above them.
  // Overridden write paths reach resolvedPaths as well, unless that is given itself.
  return {
    threadId: 'thread of a',
    turnId: 'turn',
    callId: 'call',
    rung: 1,
    policyReason: 'Changes files.',
    resolvedPaths: facts.writePaths,
    sandbox: { sandboxed: true, profile: '', networkAllowed: false, writableRoots: [], reason: '' },
    reversible: false,
    fingerprint: canonicalActionFingerprint({ ...facts, tool: 'shell_command', actionText: line }),
    ...facts,
  } satisfies CommandApprovalRequest
}
