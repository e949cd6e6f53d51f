import { BRAND } from '../../../shared/brand.ts'
import { now } from '../../../shared/identifiers.ts'
import type {
  ApprovalDecision,
  ApprovalResponse,
  PresentedApproval,
} from '../../../shared/tasks/approvals.ts'
import { HELD_EFFECT_TTL_MS } from '../../../shared/tasks/held-effects.ts'
import {
  cancelPendingEffect,
  cancelThreadPendingEffects,
  cancelTurnPendingEffects,
  consumePendingEffect,
  declinePendingEffect,
  holdPendingEffect,
  invalidateExpiredPendingEffects,
  listHeldPendingEffects,
} from '../../db/index.ts'
import { ACCEPTED, type AnswerReceipt, refused, whyNotAllowed } from './answer-rules.ts'
import type { ApprovalGrants } from './approval-grants.ts'
import type { ApprovalOptions } from './approval-options.ts'
import { recordDecision } from './record-decision.ts'

const MAX_HELD_EFFECTS_PER_THREAD = 25

const HOLD_REASONS = {
  timeout: 'No one answered in time, so this is waiting for you.',
  notNow: 'You chose to answer this later.',
  shutdown: `${BRAND.name} closed before this was answered, so it is waiting for you.`,
  crash: 'The execution runtime restarted before this was answered.',
  unattended: 'This run was unattended, so nothing ran without you.',
} as const
export type HoldReason = keyof typeof HOLD_REASONS

const HOLD_UNAVAILABLE = {
  ceiling:
    'Too many actions in this task are already waiting for you, so this one was refused instead of joining the queue.',
  notPersisted:
    'This could not be written down to answer later, so it was refused rather than left looking like it was waiting.',
} as const
const EXPIRED_REASON = 'This request went unanswered for too long and has to be made again.'

interface HeldEffect {
  card: PresentedApproval
  /** The card's own time has passed; this is when it can no longer be answered. */
  expiresAt: number
}

/** The cards that wait for a later answer, also across launches. What is approved then has to be asked for anew. */
export class HeldApprovals {
  readonly #options: ApprovalOptions
  readonly #grants: ApprovalGrants
  readonly #held = new Map<string, HeldEffect>()

  constructor(options: ApprovalOptions, grants: ApprovalGrants) {
    this.#options = options
    this.#grants = grants
  }

  /** Returns "hold" only once the card is stored, and "deny" when it cannot be. */
  hold(live: PresentedApproval, reason: HoldReason): ApprovalDecision {
    const { requestId, threadId } = live
    const { db, presenter, log } = this.#options
    const waiting: ApprovalDecision = {
      decision: 'hold',
      ...(reason === 'notNow' && { source: 'person' }),
      reason: HOLD_REASONS[reason],
    }
    if (this.#sameAction(live).length > 0) return waiting
    if (this.#ofThread(threadId).length >= MAX_HELD_EFFECTS_PER_THREAD) {
      log({ event: 'approval_hold_ceiling', threadId, requestId })
      return { decision: 'deny', reason: HOLD_UNAVAILABLE.ceiling }
    }
    let card = { ...live, held: true, acceptDecisionsAfter: 0 }
    const expiresAt = now() + HELD_EFFECT_TTL_MS
    try {
      const { presented } = holdPendingEffect(db, { ...card, id: requestId, presented: card, expiresAt })
      // Trust for a whole task is for people who are there. The stored card offers none.
      if (reason === 'unattended') card = presented
    } catch (error) {
      log({ event: 'approval_hold_not_persisted', requestId, reason, detail: String(error) })
      return { decision: 'deny', reason: HOLD_UNAVAILABLE.notPersisted }
    }
    this.#held.set(requestId, { card, expiresAt })
    presenter.present(card)
    return waiting
  }

  /**
   * For an action that the agent asks for again and that is decided now. Its older card would have the person allow it
   * twice, and a mail go out twice.
   */
  withdraw(asked: PresentedApproval): void {
    const reason = 'The agent asked for this again.'
    const cards = this.#sameAction(asked)
    for (const { requestId } of cards) cancelPendingEffect(this.#options.db, requestId, reason)
    this.#close(cards, { reason, recordedAs: 'cancelled' })
  }

  /**
   * Takes the person's answer, if it is to a held card. The store settles each card once, whoever else answers or
   * ends it.
   */
  answer(response: ApprovalResponse): AnswerReceipt | undefined {
    const { db, log, resume, onHeldClosed } = this.#options
    const { requestId, decision } = response
    const held = this.#held.get(requestId)
    if (!held) return undefined
    const { card, expiresAt } = held
    if (response.fingerprint !== card.fingerprint) {
      log({ event: 'approval_fingerprint_mismatch', requestId })
      return refused('fingerprint mismatch')
    }
    if (decision === 'hold') return ACCEPTED
    if (now() >= expiresAt) {
      this.#invalidateExpiredHolds()
      return refused('expired')
    }
    const approved = decision !== 'deny'
    const refusal = approved && whyNotAllowed(card, response)
    if (refusal) return refused(refusal)

    const reason = response.reason || (approved ? 'You approved this.' : 'You declined this.')
    const settled = (approved ? consumePendingEffect : declinePendingEffect)(db, requestId, reason)
    this.#drop(requestId)
    if (!settled) return refused('that request has already been answered')

    try {
      if (approved) {
        const offer = decision === 'allow_task' ? card.grantOffer : null
        if (offer) this.#grants.allowForTask(card.threadId, offer)
        recordDecision(db, card, { decision: 'allow_once', source: 'person', reason })
        this.#grants.allowOnce(card)
      } else {
        recordDecision(db, card, { decision: 'deny', source: 'person', reason }, 'declined')
      }
    } finally {
      // The card is settled. What could not be written down allows nothing, but brings the task back to ask again.
      resume(card, approved ? 'approved' : 'declined')
      onHeldClosed?.(card)
    }
    return ACCEPTED
  }

  /** Shows again what earlier runs left waiting. */
  restore(belongsToTask: (threadId: string) => boolean): void {
    const { db, presenter, log } = this.#options
    this.#invalidateExpiredHolds()
    const cards: PresentedApproval[] = []
    const gone = new Set<string>()
    for (const { threadId, presented, expiresAt } of listHeldPendingEffects(db)) {
      if (belongsToTask(threadId)) {
        this.#held.set(presented.requestId, { card: presented, expiresAt })
        cards.push(presented)
      } else gone.add(threadId)
    }
    for (const threadId of gone) cancelThreadPendingEffects(db, threadId, 'That task no longer exists.')
    if (cards.length > 0) presenter.presentMany(cards)
    log({ event: 'approval_holds_hydrated', restored: cards.length, cancelledTasks: gone.size })
  }

  cancelThread(threadId: string, reason: string): void {
    const stored = cancelThreadPendingEffects(this.#options.db, threadId, reason)
    // The rows of a deleted task are gone already; its cards are not.
    this.#close([...stored.map(({ presented }) => presented), ...this.#ofThread(threadId)], {
      reason,
      recordedAs: 'cancelled',
    })
  }

  cancelTurn(turnId: string, reason: string): void {
    const stored = cancelTurnPendingEffects(this.#options.db, turnId, reason)
    this.#close(
      stored.map(({ presented }) => presented),
      { reason, recordedAs: 'cancelled' },
    )
  }

  #invalidateExpiredHolds(): void {
    const stored = invalidateExpiredPendingEffects(this.#options.db, EXPIRED_REASON)
    const shown = [...this.#held.values()].filter(({ expiresAt }) => now() >= expiresAt)
    this.#close([...stored.map(({ presented }) => presented), ...shown.map(({ card }) => card)], {
      reason: EXPIRED_REASON,
      recordedAs: 'invalidated',
    })
  }

  #close(
    cards: PresentedApproval[],
    { reason, recordedAs }: { reason: string; recordedAs: 'cancelled' | 'invalidated' },
  ): void {
    const { db, onHeldClosed } = this.#options
    for (const [requestId, card] of new Map(cards.map(card => [card.requestId, card]))) {
      this.#drop(requestId)
      recordDecision(db, card, { decision: 'deny', reason }, recordedAs)
      onHeldClosed?.(card)
    }
  }

  #drop(requestId: string): void {
    this.#held.delete(requestId)
    this.#options.presenter.dismiss(requestId)
  }

  #sameAction({ threadId, fingerprint }: PresentedApproval): PresentedApproval[] {
    return this.#ofThread(threadId).filter(card => card.fingerprint === fingerprint)
  }

  #ofThread(threadId: string): PresentedApproval[] {
    return [...this.#held.values()].flatMap(({ card }) => (card.threadId === threadId ? [card] : []))
  }
}
