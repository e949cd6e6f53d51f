/*
 * Checks that a second call of `ensureLocalEntities` with another workspace moves only the threads
 * that worked in the earlier one.
 */
import { expect, test } from 'vitest'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { workingFolders } from '../../db/index.ts'
import { ensureLocalEntities } from './local-entities.ts'

test('tasks without a folder move with the data, and others keep theirs', () => {
  const stores = testDatabases()
  ensureLocalEntities(stores, '/home/ada/workspace')
  startTestTask(stores, 'without', 1, { cwd: '/home/ada/workspace' })
  startTestTask(stores, 'with', 1, { cwd: '/home/ada/receipts' })
  // The earlier path comes from the agent record that the first call stored.
  ensureLocalEntities(stores, '/home/lovelace/workspace')
  expect(workingFolders(stores.app).sort()).toEqual(['/home/ada/receipts', '/home/lovelace/workspace'])
})
