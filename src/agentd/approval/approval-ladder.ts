import type { ClientCapabilities } from '../../shared/daemon/methods.ts'
import type { FileEditTrust } from '../../shared/daemon/threads.ts'
import type { GuardianAssessment } from '../../shared/tasks/approvals.ts'
import { HELD_EFFECT_RESULT } from '../../shared/tasks/held-effects.ts'
import type {
  ActionClassification,
  ApprovalDetail,
  AuthorizationResult,
  Authorize,
  HostLink,
  ThreadState,
  ThreadStore,
} from '../contracts.ts'
import { askPerson } from './approval-request.ts'
import type { GuardianClient, GuardianVerdict } from './guardian-client.ts'
import { type GuardianFacts, hashTranscriptTail } from './guardian-facts.ts'

/** Stands in for the guardian's model while the application is being developed. */
export type GuardianFixture = 'allow-low-risk' | 'escalate'

export interface LadderServices {
  store: ThreadStore
  host: HostLink
  clientCapabilities(): ClientCapabilities
  guardian: GuardianClient
  /** What the person wants by now; undefined until the main process has told. */
  fileEdits(): FileEditTrust | undefined
  guardianFixture?: GuardianFixture | undefined
}

/** Decides who says whether a classified action runs: a rule, the guardian or the person. */
export function approvalLadder(services: LadderServices): Authorize {
  const { store, host, clientCapabilities, guardian, guardianFixture } = services

  return async function authorize(state, turn, classification, detail, signal) {
    const { rung, reason, fingerprint, action } = classification
    const { approvalPolicy } = state.config
    const mayEditUnasked = () => (services.fileEdits() ?? state.config.fileEdits) === 'auto-reversible'
    const threadId = state.thread.id
    const decide = async (
      decision: AuthorizationResult['decision'],
      reason: string,
      endCause?: AuthorizationResult['endCause'],
    ) => {
      const decided = { decision, reason, ...(endCause && { endCause }) }
      const result = await recordDecision(host, state, classification, decided)
      // The person may have stopped the turn while the audit entry was written; then the action must not run.
      if (result.allowed) signal?.throwIfAborted()
      return result
    }

    const shown = detail === undefined ? action : detail.kind === 'command' ? detail.command : 'apply_patch'
    store.publish(threadId, 'policy/classified', { action: shown, rung, reason, fingerprint })

    if (classification.terminal) return decide('denied', reason)
    if (rung === 0) return decide('auto', reason)
    if (approvalPolicy === 'never')
      return decide('denied', 'This task is configured for read-only operation.')

    let assessment: GuardianAssessment | undefined
    if (rung === 1 && approvalPolicy === 'on-request' && mayEditUnasked()) {
      const { outcome, ...assessed } = guardianFixture
        ? FIXTURE_VERDICTS[guardianFixture]
        : await guardian.assess(threadId, turn.id, factsOf(state, classification, detail), {
            attended: state.thread.attended,
            ...(signal && { signal }),
          })
      // The person may have changed their mind while the guardian judged.
      if (outcome === 'allow' && assessed.risk === 'low' && mayEditUnasked())
        return decide('guardian', assessed.rationale)
      if (outcome === 'deny') return decide('denied', assessed.rationale)
      assessment = assessed
    }

    // A read has no card, but the same file can be read by a command, which has one.
    if (!detail)
      return decide('denied', `This ${reason}. To have the person asked, read it with shell_command.`)
    if (clientCapabilities().approvals !== 'client') {
      return decide('denied', 'No human approval surface is available.')
    }
    const answer = await askPerson(host, { state, turn, classification, detail, assessment, signal })
    switch (answer.decision) {
      case 'hold':
        return decide('held', HELD_EFFECT_RESULT, 'approval_held')
      case 'allow_once':
        return decide('human', answer.reason ?? 'Approved by the person.')
      default:
        return decide(
          'denied',
          answer.reason ?? 'This was not approved, so it did not run.',
          // Only the person's own refusal ends the turn; after an automatic one the model may try something else.
          answer.source === 'person' ? 'approval_declined' : undefined,
        )
    }
  }
}

const FIXTURE_VERDICTS: Record<GuardianFixture, GuardianVerdict> = {
  'allow-low-risk': {
    risk: 'low',
    outcome: 'allow',
    rationale: 'Fixture Guardian allowed the bounded text-only workspace edit.',
    cached: false,
  },
  escalate: {
    risk: 'medium',
    outcome: 'ask',
    rationale: 'Fixture Guardian escalated the edit for a human decision.',
    cached: false,
  },
}

/** Writes the decision into the audit log; whether that succeeds does not change it. */
async function recordDecision(
  host: HostLink,
  state: ThreadState,
  { rung, fingerprint, action }: ActionClassification,
  result: Omit<AuthorizationResult, 'allowed'>,
): Promise<AuthorizationResult> {
  const { decision, reason } = result
  const allowed = decision !== 'denied' && decision !== 'held'
  const payload = { threadId: state.thread.id, fingerprint, action, reason, allowed }
  await host.request('audit/append', { kind: 'tool_call', rung, decision, payload }).catch(() => {})
  return { allowed, ...result }
}

function factsOf(
  state: ThreadState,
  { action, outsideRootPaths, deferredExecutionPaths, reason, fingerprint }: ActionClassification,
  detail: ApprovalDetail | undefined,
): GuardianFacts {
  const tail = JSON.stringify(state.providerMessages.slice(-4))
  return {
    ...subjectOf(detail, action),
    cwd: state.config.workspaceRoot ?? state.thread.cwd,
    pathsOutsideRoots: outsideRootPaths,
    deferredExecutionPaths,
    transcriptTailHash: hashTranscriptTail(tail),
    policyReason: reason,
    fingerprint,
  }
}

function subjectOf(
  detail: ApprovalDetail | undefined,
  action: string,
): Pick<GuardianFacts, 'tool' | 'argvTokens' | 'pathsInsideRoots' | 'diffStat'> {
  switch (detail?.kind) {
    case 'file': {
      const { paths, diffStat } = detail
      return { tool: 'apply_patch', argvTokens: paths, pathsInsideRoots: paths, diffStat }
    }
    case 'command': {
      const { argvTokens, readPaths, writePaths } = detail
      return { tool: 'shell_command', argvTokens, pathsInsideRoots: [...readPaths, ...writePaths] }
    }
    case undefined:
      return { tool: action, argvTokens: [], pathsInsideRoots: [] }
  }
}
