import { type FileChangeItem, isAllowed, type ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { Leftovers, TurnRecord, UndoResult } from '../../shared/daemon/threads.ts'
import type { ThreadState, ThreadStore } from '../contracts.ts'
import { historyBefore } from '../threads/stored-history.ts'
import { removeFrom } from '../threads/thread-state.ts'

/** What a turn hands on to the one that takes its place. */
export type Inheritance = Pick<TurnRecord, 'continues' | 'leftovers'>

/** Takes the thread's latest turn out of the conversation. Its effects stay, and are the next turn's to undo. */
export function rewindThread(
  store: ThreadStore,
  state: ThreadState,
  { id: turnId, continues, leftovers: earlier }: Pick<TurnRecord, 'id'> & Inheritance,
): Inheritance {
  const threadId = state.thread.id
  const items = [...state.items.values()].filter(item => item.turnId === turnId)
  const removedItemIds = items.map(({ id }) => id)
  const removedTurnIds = [turnId]
  const history = historyBefore(state.providerMessages, turnId)
  store.publish(threadId, 'thread/rewound', {
    threadId,
    fromTurnId: turnId,
    removedTurnIds,
    removedItemIds,
    keepsHistory: true,
  })
  removeFrom(state, removedTurnIds, removedItemIds)
  state.providerMessages = history
  const leftovers = {
    fileChanges: [
      ...(earlier?.fileChanges ?? []),
      ...items.filter(isApplied).map(({ changeSetId, paths }) => ({ changeSetId, paths })),
    ],
    ranCommands:
      earlier?.ranCommands ||
      items.some(item => item.type === 'commandExecution' && isAllowed(item.decision)),
    ranOtherTools:
      earlier?.ranOtherTools ||
      items.some(({ type }) => type === 'dynamicToolCall' || type === 'artifactCreated'),
  }
  return { ...(continues && { continues }), leftovers }
}

const isApplied = (item: ThreadItem): item is FileChangeItem & { changeSetId: string } =>
  item.type === 'fileChange' &&
  item.status === 'completed' &&
  item.changeSetId !== undefined &&
  item.undoStatus !== 'undone'

/**
 * Takes back the edits of a discarded attempt, newest first, and returns what the model must know of the rest. Once
 * one cannot be taken back, neither can those it was made on top of.
 */
export async function revertDiscardedChanges(
  { fileChanges, ranCommands, ranOtherTools }: Leftovers,
  workspaceRoot: string | null,
  undo: (changeSetId: string, workspaceRoot: string) => Promise<UndoResult>,
): Promise<string | undefined> {
  const standing = fileChanges.toReversed()
  for (let newest = standing[0]; newest && workspaceRoot; newest = standing[0]) {
    // One that fails is as good as refused: the model is told of its files.
    const undone = await undo(newest.changeSetId, workspaceRoot).catch(() => undefined)
    if (!undone?.ok) break
    standing.shift()
  }
  const paths = new Set(standing.flatMap(change => change.paths).map(path => path.replace(/[<>\r\n]/g, '_')))
  if (paths.size === 0 && !ranCommands && !ranOtherTools) return undefined
  return [
    'This message replaces an earlier attempt that was discarded from the conversation.',
    ...(paths.size > 0
      ? [`File changes from that attempt could not be reverted and remain applied: ${[...paths].join(', ')}.`]
      : []),
    ...(ranCommands
      ? ['Shell commands from that attempt already ran and their effects were not reverted.']
      : []),
    ...(ranOtherTools
      ? [
          'Other tool actions from that attempt (sub-tasks, connectors, or created files) may have taken effect and were not reverted.',
        ]
      : []),
    'Inspect current state before assuming what files contain.',
  ].join(' ')
}
