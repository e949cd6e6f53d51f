import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn, ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { EMPTY_USAGE, type TokenUsage } from '../../../shared/usage.ts'
import { sampleFlush } from './flush-samples.ts'
import type { StreamEvent } from './stream-event.ts'

/** A message that the person has sent and the stream has not confirmed yet. */
export interface OptimisticUserMessage {
  readonly clientMessageId: string
  readonly parts: MessagePart[]
  readonly createdAt: number
  readonly failed: boolean
  /** The sentence with which it was refused. */
  readonly failure?: string
}

export interface ThreadStreamSnapshot {
  readonly threadId: string
  readonly status: ThreadStatus
  readonly usage: TokenUsage
  readonly costMicroUsd: number | null
  readonly mission: MissionSnapshot | null
  readonly items: readonly ThreadItem[]
  readonly turns: readonly DisplayTurn[]
  readonly optimistic: readonly OptimisticUserMessage[]
  /** 0 until something has been published. */
  readonly version: number
}

const TAIL_LIMIT = 65_536
const clampTail = (text: string): string => text.slice(-TAIL_LIMIT)

const emptySnapshot = (threadId: string): ThreadStreamSnapshot => ({
  threadId,
  status: 'idle',
  usage: EMPTY_USAGE,
  costMicroUsd: null,
  mission: null,
  items: [],
  turns: [],
  optimistic: [],
  version: 0,
})

/**
 * Folds the events of one conversation into snapshots. A model sends far more deltas than a screen can show, so
 * events are applied at once but published at most once per display frame. A record is replaced, never changed:
 * what no event touched is the same object in the next snapshot, which is how a turn knows that it need not redraw.
 */
export class ThreadStreamStore {
  // A map keeps an entry where its key was first set, which is the order of the timeline.
  readonly #items = new Map<string, ThreadItem>()
  readonly #turns = new Map<string, DisplayTurn>()
  readonly #discardedTurnIds = new Set<string>()
  readonly #optimistic = new Map<string, OptimisticUserMessage>()
  readonly #listeners = new Set<() => void>()
  #status: ThreadStatus = 'idle'
  #usage: TokenUsage = EMPTY_USAGE
  #costMicroUsd: number | null = null
  #mission: MissionSnapshot | null = null
  #snapshot: ThreadStreamSnapshot
  #dirty = false
  #frame: number | undefined

  constructor(threadId: string) {
    this.#snapshot = emptySnapshot(threadId)
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  readonly getSnapshot = (): ThreadStreamSnapshot => this.#snapshot

  apply(event: StreamEvent): void {
    this.#fold(event)
    this.#markDirty()
  }

  addOptimisticUserMessage(clientMessageId: string, parts: MessagePart[], createdAt: number): void {
    this.#optimistic.set(clientMessageId, { clientMessageId, parts, createdAt, failed: false })
    this.#markDirty()
  }

  failOptimisticUserMessage(clientMessageId: string, failure?: string): void {
    const message = this.#optimistic.get(clientMessageId)
    if (!message) return
    this.#optimistic.set(clientMessageId, { ...message, failed: true, failure })
    this.#markDirty()
  }

  dropOptimisticUserMessage(clientMessageId: string): void {
    if (this.#optimistic.delete(clientMessageId)) this.#markDirty()
  }

  /** Publishes what has changed without waiting for a frame. */
  flush(): void {
    if (!this.#dirty) return
    this.#dirty = false
    sampleFlush(() => {
      this.#snapshot = {
        threadId: this.#snapshot.threadId,
        status: this.#status,
        usage: this.#usage,
        costMicroUsd: this.#costMicroUsd,
        mission: this.#mission,
        items: [...this.#items.values()],
        turns: [...this.#turns.values()],
        optimistic: [...this.#optimistic.values()].sort((a, b) => a.createdAt - b.createdAt),
        version: this.#snapshot.version + 1,
      }
      for (const listener of this.#listeners) listener()
    })
  }

  dispose(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
    this.#frame = undefined
    this.#listeners.clear()
  }

  #markDirty(): void {
    this.#dirty = true
    if (typeof requestAnimationFrame === 'undefined') {
      this.flush()
      return
    }
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined
      this.flush()
    })
  }

  #fold(event: StreamEvent): void {
    switch (event.type) {
      case 'snapshot':
        // A mission never travels in a snapshot, so the last known one outlives a reconnect.
        this.#items.clear()
        this.#turns.clear()
        for (const item of event.items) this.#putItem(item)
        for (const turn of event.turns) this.#turns.set(turn.id, turn)
        this.#status = event.status ?? this.#status
        this.#usage = event.usage ?? this.#usage
        this.#costMicroUsd = event.costMicroUsd ?? this.#costMicroUsd
        break
      case 'itemStarted':
      case 'itemCompleted':
        this.#putItem(event.item)
        break
      case 'agentMessageDelta':
        this.#patchItem(event.itemId, 'agentMessage', ({ text }) => ({ text: text + event.text }))
        break
      case 'reasoningDelta':
        this.#patchItem(event.itemId, 'reasoning', ({ summary }) => ({ summary: summary + event.text }))
        break
      case 'commandOutputDelta': {
        const tail = event.stream === 'stdout' ? 'stdoutTail' : 'stderrTail'
        this.#patchItem(event.itemId, 'commandExecution', item => ({
          [tail]: clampTail(item[tail] + event.chunk),
        }))
        break
      }
      case 'patchUpdated':
        this.#patchItem(event.itemId, 'fileChange', () => ({ patchPreview: event.patchPreview }))
        break
      case 'turnStarted':
      case 'turnCompleted':
        this.#turns.set(event.turn.id, event.turn)
        break
      case 'turnError': {
        const turn = this.#turns.get(event.turnId)
        if (turn) this.#turns.set(turn.id, withError(turn, event))
        break
      }
      case 'threadStatus':
        this.#status = event.status
        break
      case 'usage':
        this.#usage = event.usage
        this.#costMicroUsd = event.costMicroUsd ?? this.#costMicroUsd
        break
      case 'mission':
        this.#mission = event.mission
        break
      case 'rewound':
        for (const id of event.removedTurnIds) {
          this.#turns.delete(id)
          this.#discardedTurnIds.add(id)
        }
        for (const { id, turnId } of this.#items.values())
          if (this.#discardedTurnIds.has(turnId)) this.#items.delete(id)
        break
    }
  }

  #putItem(item: ThreadItem): void {
    // What a discarded turn still has to tell comes too late: it would look like a turn that has just begun.
    if (this.#discardedTurnIds.has(item.turnId)) return
    this.#items.set(item.id, item)
    if (item.type === 'userMessage' && item.clientMessageId) this.#optimistic.delete(item.clientMessageId)
  }

  /** A delta that comes before its item is lost; the item's completion brings the whole text. */
  #patchItem<T extends ThreadItem['type']>(
    id: string,
    type: T,
    patch: (item: ItemOf<T>) => Partial<ItemOf<T>>,
  ): void {
    const item = this.#items.get(id)
    if (item?.type === type) this.#items.set(id, { ...item, ...patch(item as ItemOf<T>) })
  }
}

function withError(
  turn: DisplayTurn,
  { message, errorAction, cause, willRetry }: Extract<StreamEvent, { type: 'turnError' }>,
): DisplayTurn {
  const endedAs = cause ? 'interrupted' : 'failed'
  return {
    ...turn,
    status: willRetry ? 'running' : endedAs,
    error: message,
    errorAction: errorAction ?? turn.errorAction,
    endCause: cause ?? turn.endCause,
  }
}
