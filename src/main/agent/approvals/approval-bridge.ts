import { canonicalActionFingerprint } from '../../../node/action-fingerprint.ts'
import { now, uuidv7 } from '../../../shared/identifiers.ts'
import type {
  ApprovalDecision,
  ApprovalRequestBase,
  ApprovalResponse,
  CommandApprovalRequest,
  FileChangeApprovalRequest,
  GuardianAssessment,
  NetworkApprovalRequest,
  ParsedAction,
  PresentedApproval,
} from '../../../shared/tasks/approvals.ts'
import type { AuditDecision } from '../../db/index.ts'
import { fingerprintBrowser, fingerprintConnector, fingerprintNetwork } from './action-fingerprints.ts'
import { ACCEPTED, type AnswerReceipt, refused, whyNotAllowed } from './answer-rules.ts'
import { ApprovalGrants } from './approval-grants.ts'
import type { ApprovalOptions } from './approval-options.ts'
import type {
  AskableAction,
  BrowserApprovalRequest,
  ConnectorApprovalRequest,
  Question,
} from './approval-requests.ts'
import { classifyDestructiveByDefault, offerTaskGrantByDefault } from './default-rules.ts'
import {
  browserAction,
  commandAction,
  connectorAction,
  fileChangeAction,
  networkAction,
} from './displayed-action.ts'
import { HeldApprovals, type HoldReason } from './held-approvals.ts'
import { recordDecision } from './record-decision.ts'

/** A new card ignores the keyboard this long, so that a key meant for something else approves nothing. */
const KEYBOARD_QUIET_MS = 500
const FIVE_MINUTES_MS = 5 * 60_000
const APPROVAL_TIMEOUT_MS = 10 * 60_000
const ONE_HOUR_MS = 60 * 60_000
const APPROVALS_PER_HOUR_HARD_STOP = 60

interface PendingApprovalEntry {
  card: PresentedApproval
  /** Ends the wait of whoever asked. */
  answer: (decision: ApprovalDecision) => void
  timer: NodeJS.Timeout
}

/**
 * Decides what happens to an action that needs the person's leave: allowed by what they allowed before, put off while
 * they are away, refused, or shown to them. Every decision is in the audit log before anybody acts on it.
 */
export class ApprovalBridge {
  readonly #options: ApprovalOptions
  readonly #grants: ApprovalGrants
  readonly #held: HeldApprovals
  /** By thread id. A thread without an entry counts as attended. */
  readonly #attended = new Map<string, boolean>()
  readonly #pending = new Map<string, PendingApprovalEntry>()
  /** Why no card may open until the agent has read what the person wrote, by thread id. */
  readonly #unread = new Map<string, string>()
  /** When the live cards that count towards the hourly limit were shown, the oldest first. */
  readonly #promptTimes: number[] = []
  #sessionCount = 0

  constructor(options: ApprovalOptions) {
    this.#options = options
    this.#grants = new ApprovalGrants(options.db, options.log)
    this.#held = new HeldApprovals(options, this.#grants)
  }

  readonly requestCommandApproval = async (request: CommandApprovalRequest): Promise<ApprovalDecision> => {
    const { command, argvTokens, cwd, readPaths, writePaths, networkRequested } = request
    const fingerprint = canonicalActionFingerprint({
      tool: 'shell_command',
      argvTokens,
      cwd,
      actionText: command,
      readPaths,
      writePaths,
      networkRequested,
    })
    return this.#arbitrateVerified(request, fingerprint, commandAction(request))
  }

  readonly requestFileChangeApproval = async (
    request: FileChangeApprovalRequest,
  ): Promise<ApprovalDecision> => {
    const { paths, cwd, patchPreview } = request
    const fingerprint = canonicalActionFingerprint({
      tool: 'apply_patch',
      argvTokens: paths,
      cwd,
      actionText: patchPreview,
      writePaths: paths,
    })
    return this.#arbitrateVerified(request, fingerprint, fileChangeAction(request))
  }

  readonly requestNetworkApproval = async (request: NetworkApprovalRequest): Promise<ApprovalDecision> =>
    this.#record(questionOf(request, fingerprintNetwork(request), networkAction(request)), {
      decision: 'deny',
      reason:
        'Standalone network actions are not enabled. Network can only be approved for one exact shell command.',
    })

  readonly requestConnectorApproval = async (request: ConnectorApprovalRequest): Promise<ApprovalDecision> =>
    this.#arbitrate(questionOf(request, fingerprintConnector(request), connectorAction(request)))

  readonly requestBrowserApproval = async (request: BrowserApprovalRequest): Promise<ApprovalDecision> =>
    this.#arbitrate(questionOf(request, fingerprintBrowser(request), browserAction(request)))

  /** The person's answer to a card, live or held. */
  resolve(response: ApprovalResponse): AnswerReceipt {
    const { requestId, decision, reason, confirmationToken } = response
    const { log } = this.#options
    const receipt = this.#held.answer(response)
    if (receipt) return receipt
    const card = this.#pending.get(requestId)?.card
    if (!card) {
      log({ event: 'approval_stale_decision', requestId })
      return refused('unknown or already-resolved approval request')
    }
    if (response.fingerprint !== card.fingerprint) {
      log({ event: 'approval_fingerprint_mismatch', requestId })
      this.#take(requestId)?.answer({
        decision: 'deny',
        reason: 'The action changed after the approval sheet appeared, so it was denied.',
      })
      return refused('fingerprint mismatch')
    }
    if (now() >= card.expiresAt) {
      this.#hold(requestId, 'timeout')
      return refused('expired')
    }
    if (decision === 'hold') {
      this.#hold(requestId, 'notNow')
      return ACCEPTED
    }
    if (decision === 'deny') {
      this.#take(requestId)?.answer({ decision, source: 'person', ...(reason && { reason }) })
      return ACCEPTED
    }
    const shownFor = now() - card.presentedAt
    // Below 0 the clock has been set back, and the person would be refused until it has caught up.
    if (shownFor >= 0 && shownFor < KEYBOARD_QUIET_MS) {
      log({ event: 'approval_too_fast', requestId })
      return refused('decision arrived inside the keyboard-quiet window')
    }
    const refusal = whyNotAllowed(card, response)
    if (refusal) return refused(refusal)
    const offer = decision === 'allow_task' ? card.grantOffer : null
    if (offer) this.#grants.allowForTask(card.threadId, offer)
    const given = offer?.label ?? reason
    this.#take(requestId)?.answer({
      decision: 'allow_once',
      source: 'person',
      ...(given && { reason: given }),
      ...(confirmationToken && { confirmationToken }),
    })
    return ACCEPTED
  }

  /** Trust for a whole task lasts only while the person is there. */
  setThreadContext(threadId: string, { attended }: { attended: boolean }): void {
    if (!attended) this.#grants.dropForTask(threadId, 'the task stopped being attended')
    this.#attended.set(threadId, attended)
  }

  forgetThread(threadId: string): void {
    this.#attended.delete(threadId)
    this.#grants.dropForTask(threadId, 'the task ended')
  }

  /**
   * Called when a turn of the thread has ended. The grant for a held card that was approved stays as long as the
   * message that brings the task back to it still waits for its turn.
   */
  clearThreadGrants(threadId: string, waitsToResume: (requestId: string) => boolean): void {
    this.#grants.dropSingleUse(threadId, waitsToResume)
  }

  denyThreadPending(threadId: string, reason: string): void {
    for (const id of this.#pendingIds(threadId)) this.#take(id)?.answer({ decision: 'deny', reason })
  }

  /** Until the agent has read what the person wrote, a card may show what they no longer want. */
  denyUntilRead(threadId: string, reason: string): void {
    this.#unread.set(threadId, reason)
    this.denyThreadPending(threadId, reason)
  }

  noteRead(threadId: string): void {
    this.#unread.delete(threadId)
  }

  holdThreadPending(threadId: string, reason: HoldReason): void {
    for (const id of this.#pendingIds(threadId)) this.#hold(id, reason)
  }

  holdAllPending(): void {
    for (const id of [...this.#pending.keys()]) this.#hold(id, 'shutdown')
  }

  /** Brings back the held cards of earlier runs, but for those of threads that no longer belong to a task. */
  hydrateHolds(belongsToTask: (threadId: string) => boolean): void {
    this.#held.restore(belongsToTask)
  }

  /** For a task that is stopped, archived or removed. */
  cancelThreadHolds(threadId: string, reason: string): void {
    this.#held.cancelThread(threadId, reason)
    this.#grants.dropSingleUse(threadId)
    this.#grants.dropForTask(threadId, 'the task was stopped or deleted')
  }

  /** For an attempt that another one replaces. */
  cancelTurnHolds(turnId: string): void {
    this.#held.cancelTurn(turnId, 'The attempt that asked for this was replaced.')
  }

  #arbitrateVerified(
    request: CommandApprovalRequest | FileChangeApprovalRequest,
    fingerprint: string,
    action: AskableAction,
  ): ApprovalDecision | Promise<ApprovalDecision> {
    const question = questionOf(request, fingerprint, action)
    if (fingerprint === request.fingerprint) return this.#arbitrate(question)
    return this.#record(question, {
      decision: 'deny',
      reason: 'The approval facts did not match their canonical fingerprint.',
    })
  }

  async #arbitrate(question: Question<AskableAction>): Promise<ApprovalDecision> {
    const { threadId, fingerprint } = question
    if (this.#options.isStopping?.(threadId))
      return this.#record(question, { decision: 'deny', reason: 'The task was stopped.' })
    const approvedCard = this.#grants.spend(threadId, fingerprint)
    if (approvedCard) {
      this.#options.onResumed?.(threadId, approvedCard)
      const reason = 'You approved this exact action earlier.'
      return this.#record(question, { decision: 'allow_once', source: 'person', reason }, 'consumed')
    }
    const card = this.#cardFor(question)
    if (this.#attended.get(threadId) === false) {
      return this.#record(question, this.#held.hold(card, 'unattended'))
    }
    const offer = card.grantOffer
    if (offer && this.#grants.covers(threadId, offer)) {
      this.#held.withdraw(card)
      const reason = `${offer.label} — you allowed this earlier in this task.`
      return this.#record(question, { decision: 'allow_once', source: 'person', reason })
    }
    const unread = this.#unread.get(threadId)
    if (unread) return this.#record(question, { decision: 'deny', reason: unread })
    if (card.counters.lastHour >= APPROVALS_PER_HOUR_HARD_STOP) {
      return this.#record(question, {
        decision: 'deny',
        reason:
          'Too many approvals were requested in the last hour. Approvals are paused until you review what the agent is doing. They go on by themselves within the hour.',
      })
    }
    this.#held.withdraw(card)
    const answer = await this.#ask(card)
    // Each "Save" of a form needs a card of its own: sixty invoices are no reason to stop asking.
    const isAskedEachTime = card.kind === 'browser' && !offer
    if (isAskedEachTime && answer.decision === 'allow_once')
      this.#promptTimes.splice(this.#promptTimes.indexOf(card.presentedAt), 1)
    return this.#record(question, answer)
  }

  #cardFor(question: Question<AskableAction>): PresentedApproval {
    const { action, fingerprint } = question
    const destructive = classifyDestructiveByDefault(action)
    const presentedAt = now()
    const shownWithin = (ms: number) => this.#promptTimes.filter(time => time >= presentedAt - ms).length
    return {
      ...question,
      requestId: uuidv7(presentedAt),
      kind: action.kind,
      destructive,
      confirmationPhrase: destructive ? `confirm-${fingerprint.slice(0, 6)}` : null,
      grantOffer: offerTaskGrantByDefault(action, destructive),
      presentedAt,
      acceptDecisionsAfter: presentedAt + KEYBOARD_QUIET_MS,
      expiresAt: presentedAt + APPROVAL_TIMEOUT_MS,
      counters: {
        session: this.#sessionCount,
        lastFiveMinutes: shownWithin(FIVE_MINUTES_MS),
        lastHour: shownWithin(ONE_HOUR_MS),
        hardStopThreshold: APPROVALS_PER_HOUR_HARD_STOP,
      },
      held: false,
    }
  }

  #ask(card: PresentedApproval): Promise<ApprovalDecision> {
    const { requestId, presentedAt } = card
    while ((this.#promptTimes[0] ?? presentedAt) < presentedAt - ONE_HOUR_MS) this.#promptTimes.shift()
    this.#promptTimes.push(presentedAt)
    this.#sessionCount++
    return new Promise(answer => {
      const timer = setTimeout(() => this.#hold(requestId, 'timeout'), APPROVAL_TIMEOUT_MS)
      this.#pending.set(requestId, { card, answer, timer })
      this.#options.presenter.present(card)
    })
  }

  #hold(requestId: string, reason: HoldReason): void {
    const live = this.#take(requestId)
    live?.answer(this.#held.hold(live.card, reason))
  }

  /** Takes a live card off the screen. The caller must then answer the daemon's request. */
  #take(requestId: string): PendingApprovalEntry | undefined {
    const live = this.#pending.get(requestId)
    if (!live) return undefined
    clearTimeout(live.timer)
    this.#pending.delete(requestId)
    this.#options.presenter.dismiss(requestId)
    return live
  }

  #pendingIds(threadId: string): string[] {
    return [...this.#pending.values()].flatMap(({ card }) =>
      card.threadId === threadId ? [card.requestId] : [],
    )
  }

  #record(question: Question, decision: ApprovalDecision, recordedAs?: AuditDecision): ApprovalDecision {
    recordDecision(this.#options.db, question, decision, recordedAs)
    return decision
  }
}

/** Only the facts that are shown or recorded: a card is stored, and sent to the page. */
function questionOf<A extends ParsedAction>(
  request: ApprovalRequestBase & { guardian?: GuardianAssessment },
  fingerprint: string,
  action: A,
): Question<A> {
  const { threadId, turnId, callId, rung, policyReason, guardian = null } = request
  return { threadId, turnId, callId, rung, policyReason, guardian, fingerprint, action }
}
