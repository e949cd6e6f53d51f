/*
 * Keeps the approval cards in one map and tells the rest of the program when it changes.
 * Presenting or dismissing cards alters the map first, then gives listeners the current list and
 * the notifier the number of threads that have a card. Only a live card also marks its thread as
 * waiting and raises a desktop notice; a held one is merely listed.
 */
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import type { ApprovalPresenter } from '../../agent/approvals/approval-options.ts'
import { describeAction } from '../../agent/approvals/displayed-action.ts'
import type { DesktopNotifier } from '../../agent/desktop-notifier.ts'
import type { Unsubscribe } from '../../listener-map.ts'

type Listener = (cards: PresentedApproval[]) => void

export interface ApprovalCardsOptions {
  notifier: DesktopNotifier
  conversationForThread: (threadId: string) => string | undefined
  /** Hears when a thread begins to wait for the person, and when its last live card is gone. */
  onWaiting: (threadId: string, waiting: boolean) => void
}

/** The cards on screen, live and held, in the order in which they came. */
export class ApprovalCards implements ApprovalPresenter {
  readonly #options: ApprovalCardsOptions
  readonly #pendingApprovals = new Map<string, PresentedApproval>()
  readonly #approvalListeners = new Set<Listener>()

  constructor(options: ApprovalCardsOptions) {
    this.#options = options
  }

  all(): PresentedApproval[] {
    return [...this.#pendingApprovals.values()]
  }

  onChange(listener: Listener): Unsubscribe {
    // Listeners are a set, so adding the same function twice registers it once. It first hears at
    // the next change, not on subscribing.
    this.#approvalListeners.add(listener)
    return () => this.#approvalListeners.delete(listener)
  }

  present(card: PresentedApproval): void {
    this.presentMany([card])
    if (card.held) return
    const { notifier, conversationForThread, onWaiting } = this.#options
    onWaiting(card.threadId, true)
    notifier.approvalRequested(conversationForThread(card.threadId), describeAction(card.action))
  }

  presentMany(cards: PresentedApproval[]): void {
    // A card with a known request id replaces the old one and keeps its place in the order, which
    // is how a live card can turn into a held one.
    for (const card of cards) this.#pendingApprovals.set(card.requestId, card)
    this.#notifyApprovals()
  }

  dismiss(requestId: string): void {
    // The thread has to be read before the card is deleted. An unknown id changes nothing and
    // notifies nobody.
    const threadId = this.#pendingApprovals.get(requestId)?.threadId
    if (threadId === undefined) return
    this.#pendingApprovals.delete(requestId)
    this.#notifyApprovals()
    const stillWaits = this.all().some(card => card.threadId === threadId && !card.held)
    // Held cards do not count as waiting. Dismissing a held card can therefore report `false` for
    // a thread that was not marked as waiting, so the receiver must accept repeats.
    if (!stillWaits) this.#options.onWaiting(threadId, false)
  }

  #notifyApprovals(): void {
    const cards = this.all()
    // Goes through a copy, so a listener may subscribe or unsubscribe others while it is being
    // called.
    for (const listener of [...this.#approvalListeners]) listener(cards)
    // Counts threads, not cards: two cards of one thread and one of another give 2. Held cards are
    // included.
    this.#options.notifier.setWaitingCount(new Set(cards.map(({ threadId }) => threadId)).size)
  }
}
