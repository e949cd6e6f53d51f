/*
 * Exercises the memory of facts from commit to search, removal and rendering, on a fresh database
 * for each test. The two helpers commit the same kind of text under different provenance, which
 * decides whether a fact may replace another and whether later tasks are told of it.
 */
import { beforeEach, expect, test } from 'vitest'
import { testDatabases } from './databases.fixture.ts'
import {
  commitMemory,
  countMemories,
  listMemories,
  memoryPath,
  reindexMemories,
  removeMemory,
  renderRememberedFacts,
  searchMemories,
} from './memories.ts'
import type { DbHandle } from './sqlite/handle.ts'

let db: DbHandle
beforeEach(() => {
  db = testDatabases().app
})

const state = (summary: string) => commitMemory(db, { summary, provenance: 'user_statement' })
const infer = (summary: string) => commitMemory(db, { summary, provenance: 'agent_inference' })

test.each([
  [undefined, 'agent_inference', 'memories/facts/0123456789abcdef.md'],
  ['/notes/a.md ', 'agent_inference', 'memories/notes/a.md'],
  ['memories/x.md', 'user_statement', 'memories/x.md'],
  ['../x.md', 'user_statement', 'memories/facts/0123456789abcdef.md'],
  ['a*.md', 'user_statement', 'memories/facts/0123456789abcdef.md'],
  ['a'.repeat(301), 'user_statement', 'memories/facts/0123456789abcdef.md'],
  ['notes/a.md', 'external', 'memories/untrusted/0123456789abcdef.md'],
  ['untrusted/a.md', 'external', 'memories/untrusted/a.md'],
] as const)('a fact at %s, by %s, lands at %s', (requested, provenance, path) => {
  // The default name is the first 16 characters of the digest. It replaces a request that climbs
  // with "..", holds a character such as "*", exceeds 300 characters, or would put an external
  // fact outside memories/untrusted/.
  expect(memoryPath(requested, provenance, '0123456789abcdef0123')).toBe(path)
})

test('a fact is one tidy line, found by its words until it is removed', () => {
  const { path, summary } = state('  Likes   tea,\tnot\ncoffee ')
  expect(summary).toBe('Likes tea, not coffee')
  infer('Owns a bicycle')
  // The text holds "coffee" but not "coffees", so the search for contained words cannot match;
  // this hit has to come from the index.
  expect(searchMemories(db, 'coffees').map(fact => fact.path)).toEqual([path])
  // A blank query lists all facts, while a word that occurs nowhere finds none.
  expect([searchMemories(db, ' ').length, searchMemories(db, 'boat').length]).toEqual([2, 0])
  // Only the index is emptied. The facts remain in their own table, from which reindexing restores
  // both.
  db.exec('DELETE FROM memory_fts')
  expect([reindexMemories(db), searchMemories(db, 'tea').length]).toEqual([2, 1])
  expect([removeMemory(db, path), removeMemory(db, path), searchMemories(db, 'tea').length]).toEqual([
    true,
    false,
    0,
  ])
})

test('a fact is found by words inside a phrase, behind those that begin with them', () => {
  // This fact begins with the word searched for and the next one holds it in mid-phrase. Hits from
  // the index come first, and facts that merely contain the word follow.
  state('山田さんは紅茶が好き')
  state('給料日は毎月山田さんの25日')
  expect(searchMemories(db, '山田').map(({ summary }) => summary)).toEqual([
    '山田さんは紅茶が好き',
    '給料日は毎月山田さんの25日',
  ])
  // Every word must occur, and only the first fact mentions tea.
  expect(searchMemories(db, '紅茶 山田')).toHaveLength(1)
  // Punctuation alone yields no words and so finds nothing, unlike a blank query.
  expect(searchMemories(db, '…')).toEqual([])
})

test('a title never ends in half an emoji', () => {
  // The emoji takes two UTF-16 units, at 120 and 121, so the cut at 120 splits it and the
  // remaining half is dropped.
  expect(state(`${'x'.repeat(119)}\u{1f600} and more`).title).toBe('x'.repeat(119))
})

test.each(['', ' \n', 'x'.repeat(2001), 'a\0b'])('what is not one fact is refused', summary => {
  expect(() => infer(summary)).toThrow('A memory must be one fact of at most 2,000 characters.')
})

test('trust is never raised, and only what the person stated is told to later tasks', () => {
  expect(renderRememberedFacts(db)).toBe('')
  infer('Lives in Ghent')
  // The same text gets the same default path, so this commit meets the inferred fact and is
  // refused.
  expect(() => state('Lives in Ghent')).toThrow('lower-trust origin')
  const { updatedAt } = state('Prefers trains')
  const day = new Date(updatedAt).toISOString().slice(0, 10)
  expect(renderRememberedFacts(db).split('\n')).toEqual([
    'Facts the person previously asked Orvo to remember, newest first:',
    `- (${day}) Prefers trains`,
    expect.stringContaining('Where facts conflict, the newest wins.'),
  ])
  // Lowering trust is allowed: the inference replaces the statement at the same path, and the fact
  // is no longer told to tasks.
  infer('Prefers trains')
  expect(renderRememberedFacts(db)).toBe('')
})

test('a full memory takes no new fact, but still renews an old one', () => {
  for (let count = 0; count < 500; count++) infer(`Fact ${count}`)
  expect(() => infer('One more')).toThrow('Memory is full (500 facts). Remove one before adding another.')
  // This path is already taken, so the limit on new facts is not consulted and the count stays at
  // 500.
  infer('Fact 7')
  expect([countMemories(db), listMemories(db, 9999).length]).toEqual([500, 500])
})
