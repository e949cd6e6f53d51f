/*
 * Stores 41 statements in a test database and expects exactly 40 of them to be marked as injected,
 * so one must fall outside the limit.
 */
import { expect, test } from 'vitest'
import { testDatabases } from '../../db/databases.fixture.ts'
import { memoriesFacade } from './memories-facade.ts'

test('only what new tasks are told counts as used in them: the 40 newest statements', async () => {
  const memories = memoriesFacade(testDatabases().app)
  for (let count = 1; count <= 41; count++) await memories.commit({ summary: `Fact ${count}` })
  const facts = await memories.list()
  expect(facts.filter(fact => fact.autoInjected)).toHaveLength(40)
})
