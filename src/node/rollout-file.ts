import { join } from 'node:path'

/** Where the daemon keeps a thread's log. */
export const rolloutFile = (folder: string, threadId: string): string =>
  join(folder, `${threadId.replace(/[^A-Za-z0-9_-]/g, '_')}.jsonl`)
