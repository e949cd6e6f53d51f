import type { MemoryFact } from '../../../shared/tasks/tasks.ts'
import {
  appendAudit,
  commitMemory,
  type DbHandle,
  listMemories,
  type MemoryDoc,
  removeMemory,
  searchMemories,
} from '../../db/index.ts'
import type { MemoriesService } from '../../ipc/services.ts'

/** The remembered facts, as the person reads, adds and removes them. */
export const memoriesFacade = (db: DbHandle): MemoriesService => ({
  list: async () => listMemories(db).map(toMemoryFact),
  search: async query => searchMemories(db, query).map(toMemoryFact),
  commit: async ({ summary }) => toMemoryFact(commitMemory(db, { summary, provenance: 'user_statement' })),
  async remove({ path }) {
    const removed = removeMemory(db, path)
    if (removed)
      appendAudit(db, {
        actor: 'user',
        kind: 'memory_commit',
        subject: path,
        payload: { action: 'forgotten' },
      })
    return { removed }
  },
})

const toMemoryFact = ({ path, summary, provenance, autoInjected, updatedAt }: MemoryDoc): MemoryFact => ({
  path,
  summary,
  provenance,
  autoInjected,
  updatedAt,
})
