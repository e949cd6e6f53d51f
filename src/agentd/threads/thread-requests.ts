/*
 * Answers the requests about threads: starting, reading, resuming, changing and deleting them, and
 * undoing their file edits. The handlers take raw parameters and read them leniently; those for an
 * existing thread mostly go through `find`, which throws when there is none. The state they get is
 * the object the cache holds, changed in place. A store appends a change to the thread's log
 * before it notifies. It logs only threads that the cache has, so a handler that restores an
 * unknown thread writes to the log itself.
 */
import { ENDING_SENTENCES } from '../../shared/daemon/ending-sentences.ts'
import type { DaemonRequests } from '../../shared/daemon/methods.ts'
import { RpcCallError, RpcError } from '../../shared/daemon/rpc.ts'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import { isWorking, type TurnRecord, type UndoResult } from '../../shared/daemon/threads.ts'
import { isDynamicTool } from '../../shared/daemon/tool-names.ts'
import { now, uuidv7 } from '../../shared/identifiers.ts'
import type { RunningTurn, ThreadStore } from '../contracts.ts'
import { listOf, recordOf, stringOf, stringsOf } from '../lenient-json.ts'
import { appendUnreadInput } from '../turns/provider-history.ts'
import { readEffort, readTier } from './execution-config.ts'
import { newThread } from './new-thread.ts'
import type { RolloutLogs } from './rollout-log.ts'
import { recordsOf, rewriteLog } from './shorten-log.ts'
import type { ThreadCache } from './thread-cache.ts'
import { addLost } from './thread-state.ts'
import { endOpenItems, finishItem, isOpen } from './timeline.ts'

/** The handlers of a group of methods; each reads its own parameters. */
export type Handlers<M extends keyof DaemonRequests> = {
  /**
   * The second entry of a method's tuple is its result. A handler that is not async throws at the
   * call itself, not through a promise, so callers must be ready for both.
   */
  [K in M]: (params: unknown) => DaemonRequests[K][1] | Promise<DaemonRequests[K][1]>
}

export interface ThreadRequestOptions {
  threads: ThreadCache
  store: ThreadStore
  /** Sends a notification even when it cannot be logged: the main process must always hear of a turn's end. */
  insistentStore: ThreadStore
  logs: RolloutLogs
  /**
   * By thread id; a thread has one running turn at most.
   */
  active: ReadonlyMap<string, RunningTurn>
  journalDir: string
  undo(changeSetId: string, workspaceRoot: string): Promise<UndoResult>
  /** Cancels the thread's turn and waits for its end, 2 seconds at most. */
  stopTurn(threadId: string): Promise<void>
  /** Kills what the thread's commands left running, and forgets what was decided about its actions. */
  forget(threadId: string): void
}

type ThreadMethod =
  | 'thread/start'
  | 'thread/restore'
  | 'thread/read'
  | 'thread/list'
  | 'thread/items/list'
  | 'thread/turns/list'
  | 'thread/snapshot'
  | 'thread/unfinished'
  | 'thread/resume'
  | 'thread/settings/update'
  | 'thread/archive'
  | 'thread/delete'
  | 'thread/fork'
  | 'thread/compact/start'
  | 'tool/dynamic/update'
  | 'policy/reload'
  | 'fileChange/undo'

export function threadRequests(options: ThreadRequestOptions): Handlers<ThreadMethod> {
  const { threads, store, insistentStore, logs, active } = options
  // Reads the thread from its log when it is not in memory, and counts as a use that keeps it
  // there.
  const find = (params: unknown) => store.requireThread(stringOf(recordOf(params).threadId))
  // The newest records, in the order of the map: 200 unless asked otherwise, 1000 at most. The
  // limit is at least 1, which matters because `slice(-0)` would return everything.
  const last = <T>(records: Map<string, T>, most: unknown): T[] =>
    [...records.values()].slice(-clampLimit(most, 1000, 200))

  return {
    'thread/start'(params) {
      const state = newThread(params, uuidv7(), options.journalDir)
      const { thread, config } = state
      // Before the first record, because the store logs nothing for a thread that the cache does
      // not have.
      threads.add(state)
      try {
        store.appendInternal(thread.id, { recordType: 'thread/config', threadId: thread.id, config })
        store.publish(thread.id, 'thread/started', { thread })
      } catch (error) {
        // The request fails, so the main process never learns the thread's id and could not delete it.
        threads.delete(thread.id)
        logs.remove(thread.id)
        throw error
      }
      return { thread }
    },

    'thread/restore'(params) {
      const { threadId, turns, items } = recordOf(params)
      const id = stringOf(threadId)
      const known = threads.get(id)
      const state = known ?? newThread(params, id, options.journalDir)
      // A running turn is still changing this state, so nothing is merged into it.
      if (active.has(id)) return { thread: state.thread }
      // Merges into `state` in place. A new state knows no items, so each one given counts as
      // lost; a turn is added only if one of its items was.
      const hasLost = addLost(state, listOf(turns) as TurnRecord[], listOf(items) as ThreadItem[])
      if (known) {
        // Lost items are sorted in between the others, so the log is written anew from the merged
        // state, whatever its size. When nothing was lost, it stays as it is.
        if (hasLost) rewriteLog(logs, state)
        return { thread: state.thread }
      }
      // Appended to the damaged log, in case it can be read again. The reset record discards the provider history in
      // it; the next turn rebuilds that from this timeline.
      logs.append(id, { recordType: 'provider/reset', threadId: id })
      // The cache gets the thread only after the last record: if an append throws, no thread stays
      // in memory that its log holds only in part.
      for (const entry of recordsOf(state)) logs.append(id, entry)
      threads.add(state)
      return { thread: state.thread }
    },

    'thread/read': params => ({ thread: find(params).thread }),

    'thread/list': params => ({
      threads: threads.oldest(clampLimit(recordOf(params).limit, 500, 100)).map(({ thread }) => thread),
    }),

    'thread/items/list': params => ({ items: last(find(params).items, recordOf(params).limit) }),

    'thread/turns/list': params => ({ turns: last(find(params).turns, recordOf(params).limit) }),

    'thread/snapshot'(params) {
      // The totals count all records, so that the caller can tell how much the limits have cut
      // off.
      const state = find(params)
      const { itemLimit, turnLimit } = recordOf(params)
      return {
        thread: state.thread,
        items: last(state.items, itemLimit),
        turns: last(state.turns, turnLimit),
        totalItems: state.items.size,
        totalTurns: state.turns.size,
        discardedTurnIds: state.discardedTurnIds,
      }
    },

    'thread/unfinished': () => ({ threadIds: threads.unfinished().map(({ thread }) => thread.id) }),

    'thread/resume'(params) {
      const state = find(params)
      const threadId = state.thread.id
      // Turns that still look open though nothing runs them: an earlier process began them. The
      // one turn that is active now is left out.
      const cutShort = [...state.turns.values()].filter(
        turn => isOpen(turn) && active.get(threadId)?.turnId !== turn.id,
      )
      const error = ENDING_SENTENCES[state.config.mission ? 'missionRestarted' : 'restarted']
      const failure = { kind: 'explained' } as const
      for (const turn of cutShort) {
        appendUnreadInput(insistentStore, state, turn.id)
        const ending = { status: 'interrupted', reason: error } as const
        // Only this turn's items are ended, and before the turn itself, so that a live turn's
        // items go on.
        endOpenItems(insistentStore, state, { turnId: turn.id }, ending)
        // This changes the state in memory only; the `turn/error` that follows is what reaches the
        // log and the main process.
        insistentStore.putTurn(state, { ...turn, status: 'failed', completedAt: now(), error, failure })
        insistentStore.publish(threadId, 'turn/error', {
          threadId,
          turnId: turn.id,
          message: error,
          failure,
          willRetry: false,
        })
      }
      // The live turn decides the status, so it must not be overwritten here.
      if (active.has(threadId)) return { thread: state.thread }
      if (cutShort.length > 0) insistentStore.setStatus(state, 'error')
      // Killed just before a turn began, or just after it had ended.
      else if (isWorking(state.thread.status)) insistentStore.setStatus(state, 'idle')
      else {
        // The log's end did not tell that no turn runs. Now it does, and the next start need not ask.
        const params = { threadId, status: state.thread.status }
        logs.append(threadId, { method: 'thread/status/changed', params })
      }
      return { thread: state.thread }
    },

    'thread/settings/update'(params) {
      const state = find(params)
      const { tier, effort, developerInstructions, attended } = recordOf(params)
      const { config } = state
      const fixed = (what: string) => new RpcCallError(RpcError.PolicyDenied, what)
      // Compared as read, not as sent: a value that reads as the tier the thread already has is no
      // change and passes.
      if (tier !== undefined && readTier(tier) !== config.modelTier) {
        throw fixed('The model is fixed for this task. Start a new task to change it.')
      }
      if (effort !== undefined && readEffort(effort) !== config.effort) {
        throw fixed('The effort is fixed for this task. Start a new task to change it.')
      }
      if (developerInstructions !== undefined && developerInstructions !== config.developerInstructions) {
        throw fixed('Instructions are fixed for this task. Start a new task to change them.')
      }
      // Left out, the flag stays as it was; anything but `true` turns it off.
      state.thread = {
        ...state.thread,
        attended: attended === undefined ? state.thread.attended : attended === true,
        updatedAt: now(),
      }
      store.publish(state.thread.id, 'thread/started', { thread: state.thread })
      return null
    },

    'thread/archive'(params) {
      // Only logged and announced: the thread stays in the cache and keeps its log.
      const threadId = find(params).thread.id
      store.publish(threadId, 'thread/archived', { threadId })
      return null
    },

    async 'thread/delete'(params) {
      // Without `find`, so that a thread whose log is missing or cannot be read can be deleted
      // too. The order matters: the turn ends first, and the cache drops the thread before its log
      // goes, so that a late notification is not logged and cannot create the file again.
      const threadId = stringOf(recordOf(params).threadId)
      await options.stopTurn(threadId)
      options.forget(threadId)
      threads.delete(threadId)
      logs.remove(threadId)
      return null
    },

    'thread/fork'() {
      throw new RpcCallError(RpcError.PolicyDenied, 'Thread forking is not available in this build.')
    },

    'thread/compact/start'() {
      throw new RpcCallError(RpcError.PolicyDenied, 'Manual compaction is not available in this build.')
    },

    'tool/dynamic/update'(params) {
      const state = find(params)
      const requested = recordOf(params).dynamicTools
      if (!Array.isArray(requested)) {
        throw new RpcCallError(RpcError.InvalidParams, 'dynamicTools must be an array.')
      }
      // Replaces the whole list, without duplicates, values that are not strings, and unknown
      // names.
      const dynamicTools = [...new Set(stringsOf(requested))].filter(isDynamicTool)
      state.config = { ...state.config, dynamicTools }
      const threadId = state.thread.id
      store.appendInternal(threadId, { recordType: 'thread/config', threadId, config: state.config })
      return null
    },

    'policy/reload': () => null,

    async 'fileChange/undo'(params) {
      // Refusals come back as results with `ok: false`; only an unknown thread makes this throw.
      const state = find(params)
      const changeSetId = stringOf(recordOf(params).changeSetId)
      const { workspaceRoot } = state.config
      if (!workspaceRoot) return { ok: false, paths: [], message: 'This task has no workspace.' }
      // A function, because the items are replaced while the undo is awaited and again below; each
      // call reads them afresh.
      const edits = () => [...state.items.values()].filter(item => item.type === 'fileChange')
      const edit = edits().find(candidate => candidate.changeSetId === changeSetId)
      if (!edit) {
        return { ok: false, paths: [], message: 'That change set is not part of this task.' }
      }
      const result = await options.undo(changeSetId, workspaceRoot)
      const undoStatus = result.ok ? 'undone' : 'conflict'
      // A failed undo is recorded as well, so that the item shows the conflict and its message.
      finishItem(store, state, { ...edit, undoStatus, resultSummary: result.message })
      if (!result.ok) return result
      // This edit may have been what stood in the way of the others.
      for (const other of edits())
        if (other.undoStatus === 'conflict')
          finishItem(store, state, { ...other, undoStatus: 'available', resultSummary: undefined })
      return result
    },
  }
}

/** A requested page size, held between 1 and `most`; a fraction counts by its whole part. */
function clampLimit(value: unknown, most: number, usual: number): number {
  // Anything but a number gives the usual size. Otherwise 2.9 counts as 2, while 0.5 and -5 become
  // 1 and infinity becomes `most`.
  if (typeof value !== 'number' || Number.isNaN(value)) return usual
  return Math.min(most, Math.max(1, Math.trunc(value)))
}
