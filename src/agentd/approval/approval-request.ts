/*
 * Puts one classified action before a person and hands back the host's decision. Fields common to
 * both kinds of request are gathered first, then detail.kind picks the request method and the
 * fields that belong to it. Nothing is caught here, so a request that times out, is aborted or
 * fails rejects in the caller.
 */
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import type {
  ApprovalDecision,
  CommandApprovalRequest,
  FileChangeApprovalRequest,
  GuardianAssessment,
} from '../../shared/tasks/approvals.ts'
import type { ActionClassification, ApprovalDetail, HostLink, ThreadState } from '../contracts.ts'

/** Longer than the main process waits for the person, so that it is the one to say that nobody answered. */
export const APPROVAL_TIMEOUT_MS = 660_000

export interface Question {
  state: ThreadState
  turn: TurnRecord
  classification: ActionClassification
  detail: ApprovalDetail
  assessment: GuardianAssessment | undefined
  signal: AbortSignal | undefined
}

/** Sends the very values that were classified: the main process recomputes the fingerprint from them. */
export function askPerson(host: HostLink, question: Question): Promise<ApprovalDecision> {
  const { state, turn, classification, detail, assessment, signal } = question
  const asked = {
    threadId: state.thread.id,
    turnId: turn.id,
    callId: detail.callId,
    rung: classification.rung,
    policyReason: classification.reason,
    fingerprint: classification.fingerprint,
    ...(assessment && { guardian: assessment }),
  }
  // With no signal the key is left out altogether, as is guardian above when there was no
  // assessment.
  const options = { timeoutMs: APPROVAL_TIMEOUT_MS, ...(signal && { signal }) }
  if (detail.kind === 'command') {
    const { command, argvTokens, readPaths, writePaths, cwd, sandbox } = detail
    // resolvedPaths lists the reads, then the writes, without merging duplicates: reading /w/a and
    // writing /w/a and /w/b gives three entries.
    const request: CommandApprovalRequest = {
      ...asked,
      command,
      argvTokens,
      resolvedPaths: [...readPaths, ...writePaths],
      readPaths,
      writePaths,
      cwd,
      sandbox,
      networkRequested: detail.wantsNetwork,
      reversible: false,
    }
    return host.request('item/commandExecution/requestApproval', request, options)
  }
  // Only the file kind is left here. Its detail has no cwd, so the workspace root stands in, or
  // the thread's cwd when the root is null or undefined.
  const { preview, paths, diffStat, deferredExecutionPaths, reversible } = detail
  const request: FileChangeApprovalRequest = {
    ...asked,
    patchPreview: preview,
    paths,
    cwd: state.config.workspaceRoot ?? state.thread.cwd,
    diffStat,
    deferredExecutionPaths,
    reversible,
  }
  return host.request('item/fileChange/requestApproval', request, options)
}
