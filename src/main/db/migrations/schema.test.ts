/*
 * Checks rules that the database itself enforces, by inserting rows straight into the tables of a
 * fully migrated schema. Each case gives a table, its rows and a part of the expected error. The
 * last row must be refused and those before it accepted, so a case shows both sides of its rule.
 */
import { expect, test } from 'vitest'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import type { SqlValue } from '../sqlite/handle.ts'
import { insertRow } from '../sqlite/write-row.ts'

/**
 * The objects from here on hold the values that rows share, so that a case spells out only what
 * its rule is about.
 */
const times = { created_at: 1, updated_at: 1 }
const saved = { id: 'saved', title: 'S', instruction: 'Do', ...times }
const run = { saved_task_id: 'saved', scheduled_for: 60, claimed_at: 1 }
const fact = { title: 'F', kind: 'user', content_sha256: '', updated_at: 1 }
const mission = { conversation_id: 'task', wall_started_at: 1, wall_deadline_at: 2 }
const person = { kind: 'person', organization_id: 'local', display_name: 'Ada', email: 'ada@local', ...times }

// A broken unique index is reported by its columns, a broken check by its name, so the last entry
// takes either form.
test.each<[string, string, Record<string, SqlValue>[], string]>([
  [
    'an occurrence of a saved task is claimed once',
    'saved_task_runs',
    [
      { ...run, id: 'a' },
      { ...run, id: 'b' },
    ],
    'saved_task_runs.saved_task_id, saved_task_runs.scheduled_for',
  ],
  [
    'an hourly task needs no hour, a daily one an hour of the day',
    'saved_tasks',
    [
      { ...saved, id: 'a', schedule: 'hourly', schedule_minute: 30 },
      { ...saved, id: 'b', schedule: 'daily', schedule_minute: 30, schedule_hour: 24 },
    ],
    'ck_saved_tasks_time',
  ],
  [
    'a task is one mission at most',
    'mission_runs',
    [
      { ...mission, id: 'a' },
      { ...mission, id: 'b' },
    ],
    'mission_runs.conversation_id',
  ],
  [
    'what came from outside stays among the untrusted facts',
    'memory_docs',
    [
      { ...fact, provenance: 'external', path: 'memories/untrusted/a.md' },
      { ...fact, provenance: 'external', path: 'memories/a.md' },
    ],
    'ck_memory_untrusted',
  ],
  [
    'only what the person stated is told to other tasks',
    'memory_docs',
    [
      { ...fact, provenance: 'user_statement', path: 'a', auto_injected: 1 },
      { ...fact, provenance: 'agent_inference', path: 'b', auto_injected: 1 },
    ],
    'ck_memory_injection',
  ],
  [
    'an address belongs to one living person',
    'entities',
    [
      { ...person, id: 'a', deleted_at: 1 },
      { ...person, id: 'b' },
      { ...person, id: 'c' },
    ],
    'entities.organization_id, entities.email',
  ],
  [
    'an agent belongs to a person, not to an organization',
    'entities',
    [{ ...person, id: 'a', kind: 'agent', owner_user_id: 'user', repository_path: '/a' }],
    'ck_entities_shape',
  ],
])('%s', (_, table, rows, rule) => {
  const stores = testDatabases()
  startTestTask(stores, 'task')
  // The runs in the cases refer to this saved task by its id.
  insertRow(stores.app, 'saved_tasks', saved)
  const db = table === 'entities' ? stores.entities : stores.app
  // Taken off before the loop, or the loop would insert it too. With the addresses, a deleted
  // person and a living one go in, and the second living one is refused.
  const refused = rows.pop()
  for (const row of rows) insertRow(db, table, row)
  expect(() => insertRow(db, table, refused ?? {})).toThrow(rule)
})
