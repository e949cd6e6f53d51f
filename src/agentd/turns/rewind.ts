import { mayHaveRun, stepOutcome } from '../../shared/daemon/step-outcome.ts'
import type { FileChangeItem, ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { Leftovers, UndoResult } from '../../shared/daemon/threads.ts'
import type { ThreadState, ThreadStore } from '../contracts.ts'
import { historyBefore } from '../threads/stored-history.ts'
import { removeFrom } from '../threads/thread-state.ts'

/** Takes the thread's latest turns out of the conversation. Their effects stay, and are the next turn's to undo. */
export function rewindThread(store: ThreadStore, state: ThreadState, turnIds: string[]): Leftovers {
  const threadId = state.thread.id
  const [fromTurnId = ''] = turnIds
  const items = [...state.items.values()].filter(item => turnIds.includes(item.turnId))
  const earlier = turnIds.flatMap(id => state.turns.get(id)?.leftovers ?? [])
  const removedItemIds = items.map(({ id }) => id)
  const ran = items.filter(mayHaveRun).map(({ type }) => type)
  const history = historyBefore(state.providerMessages, fromTurnId)
  store.publish(threadId, 'thread/rewound', {
    threadId,
    fromTurnId,
    removedTurnIds: turnIds,
    removedItemIds,
    keepsHistory: history.length > 0,
  })
  removeFrom(state, turnIds, removedItemIds)
  state.providerMessages = history
  return {
    fileChanges: [
      ...earlier.flatMap(({ fileChanges }) => fileChanges),
      ...items.filter(isApplied).map(({ changeSetId, paths }) => ({ changeSetId, paths })),
    ],
    ranCommands: earlier.some(({ ranCommands }) => ranCommands) || ran.includes('commandExecution'),
    ranOtherTools:
      earlier.some(({ ranOtherTools }) => ranOtherTools) ||
      ran.includes('dynamicToolCall') ||
      ran.includes('artifactCreated'),
  }
}

const isApplied = (item: ThreadItem): item is FileChangeItem & { changeSetId: string } =>
  item.type === 'fileChange' && item.changeSetId !== undefined && stepOutcome(item) === 'completed'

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
