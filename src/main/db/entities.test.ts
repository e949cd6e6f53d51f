/*
 * Covers how a second write treats what the first one stored: agents are replaced whole, while
 * people keep some of their fields. Each test starts from the fixture's person and agent, both
 * written at time 1.
 */
import { beforeEach, expect, test } from 'vitest'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../shared/identifiers.ts'
import { testDatabases } from './databases.fixture.ts'
import { type EntityStores, getEntity, upsertAgent, upsertPerson } from './entities.ts'

let stores: EntityStores
beforeEach(() => {
  stores = testDatabases()
})

const agent = { id: LOCAL_AGENT_ID, displayName: 'Orvo', ownerUserId: 'user', repositoryPath: '/' }

test('writing an agent again replaces it whole, but for its beginning', () => {
  upsertAgent(stores, { ...agent, starredAt: 5, suggestedTasks: ['a'], instructions: 'Be kind' }, 10)
  expect(getEntity(stores.entities, agent.id)).toMatchObject({
    starredAt: 5,
    suggestedTasks: ['a'],
    updatedAt: 10,
  })
  // This input has no star and no tasks, so both are cleared, while createdAt stays at the
  // fixture's 1.
  const renamed = upsertAgent(stores, { ...agent, displayName: 'New' }, 20)
  expect(renamed).toMatchObject({ starredAt: null, suggestedTasks: [], createdAt: 1, updatedAt: 20 })
  expect(stores.app.all('SELECT display_name, synced_at FROM entity_refs WHERE id = ?', agent.id)).toEqual([
    { display_name: 'New', synced_at: 20 },
  ])
})

test('writing a person again keeps their star and brings a deleted one back', () => {
  // Set by SQL, because PersonInput has no field for a star or a deletion.
  stores.entities.exec("UPDATE entities SET starred_at = 3, deleted_at = 4 WHERE kind = 'person'")
  const person = { organizationId: 'local', userId: 'user', displayName: 'Ada', email: 'ada@local' }
  expect(upsertPerson(stores, person)).toMatchObject({ id: LOCAL_USER_ID, starredAt: 3, deletedAt: null })
})

test('instructions are measured in bytes', () => {
  // Exactly at the limit of 51,200 bytes, and accepted.
  upsertAgent(stores, { ...agent, instructions: 'x'.repeat(51_200) })
  // The euro sign takes three bytes in UTF-8, so 17,067 of them make 51,201 bytes, though far
  // fewer characters.
  expect(() => upsertAgent(stores, { ...agent, instructions: '€'.repeat(17_067) })).toThrow(
    'entities: instructions are 51201 bytes, limit is 51200',
  )
})
