/*
 * Passes the person's reading, adding and removing of facts to the database functions. Lists and
 * searches share one step that works out which facts new tasks are told, and a last mapping
 * narrows each record to the fields the interface gets.
 */
import type { MemoryFact } from '../../../shared/tasks/tasks.ts'
import {
  appendAudit,
  commitMemory,
  type DbHandle,
  injectedMemories,
  listMemories,
  type MemoryDoc,
  removeMemory,
  searchMemories,
} from '../../db/index.ts'
import type { MemoriesService } from '../../ipc/services.ts'

/** The remembered facts, as the person reads, adds and removes them. */
export const memoriesFacade = (db: DbHandle): MemoriesService => ({
  list: async () => toFacts(db, listMemories(db)),
  search: async query => toFacts(db, searchMemories(db, query)),
  commit: async ({ summary }) => toMemoryFact(commitMemory(db, { summary, provenance: 'user_statement' })),
  async remove({ path }) {
    const removed = removeMemory(db, path)
    // A path that matched nothing gives removed: false and leaves no audit entry, so the log holds
    // only real removals.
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

/** Only the newest of the person's statements are told to tasks. */
function toFacts(db: DbHandle, facts: MemoryDoc[]): MemoryFact[] {
  // Read once for the whole list and matched by path. The flag thus depends on all stored facts,
  // not on which of them a search happened to return.
  const injected = new Set(injectedMemories(db).map(({ path }) => path))
  return facts.map(fact => toMemoryFact({ ...fact, autoInjected: injected.has(fact.path) }))
}

const toMemoryFact = ({ path, summary, provenance, autoInjected, updatedAt }: MemoryDoc): MemoryFact => ({
  path,
  summary,
  provenance,
  autoInjected,
  updatedAt,
})
