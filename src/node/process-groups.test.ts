/*
 * Runs the registry against a real file and, where signals matter, real shell processes in groups
 * of their own. A test registers groups under thread names, then reads the JSON file back to see
 * what a later process would find. Signals are judged by how the shells exit. Each test gets a
 * fresh folder, and the made-up numbers 101 to 103 are recorded but never signalled.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ProcessGroupRegistry, signalGroup } from './process-groups.ts'

let folder: string
let file: string
beforeEach(() => {
  // One level below the temporary folder, so it does not exist until `register` creates it, and a
  // test can put a file in its place.
  folder = join(mkdtempSync(join(tmpdir(), 'orvo-groups-')), 'runtime')
  file = join(folder, 'process-groups.json')
})
afterEach(() => rmSync(join(folder, '..'), { recursive: true, force: true }))

/** A shell that says when it is ready, leading a group of its own. */
async function group(script: string): Promise<{ child: ChildProcess; pgid: number }> {
  // The newline from `echo` comes after the script, so a trap is already set when the caller gets
  // the group. `detached` makes the shell the leader, which is why its pid serves as the group's
  // number.
  const child = spawn('/bin/sh', ['-c', `${script}; echo; sleep 60 & wait`], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  await once(child.stdout, 'data')
  return { child, pgid: child.pid ?? 0 }
}

const recorded = (): { pgid: number; threadId: string }[] => JSON.parse(readFileSync(file, 'utf8'))

test('the file always lists the groups that may be alive, for its owner only', async () => {
  const registry = new ProcessGroupRegistry(folder)
  registry.register('a', 101)
  registry.register('b', 102)
  registry.register('a', 103)
  // Entries follow the order in which threads first appeared, so 103 precedes 102 although it was
  // registered later.
  expect(recorded().map(entry => [entry.threadId, entry.pgid])).toEqual([
    ['a', 101],
    ['a', 103],
    ['b', 102],
  ])
  expect([statSync(folder).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600])
  registry.release('a', 101)
  registry.release('b', 102)
  expect(recorded().map(entry => entry.pgid)).toEqual([103])
})

test('a group that cannot be recorded is not registered', () => {
  writeFileSync(folder, 'a file where the folder should be')
  const registry = new ProcessGroupRegistry(folder)
  expect(() => registry.register('a', 101)).toThrow()
  expect(registry.groupsFor('a')).toEqual([])
})

test('ending a thread reaches a group that ignores the request, and no other thread', async () => {
  const registry = new ProcessGroupRegistry(folder)
  const [polite, stubborn, other] = await Promise.all([group(':'), group('trap "" TERM'), group(':')])
  registry.register('a', polite.pgid)
  registry.register('a', stubborn.pgid)
  registry.register('b', other.pgid)
  // Listens before the signals go out: `once` would miss an exit that happened during
  // `killThread`.
  const ends = Promise.all([once(polite.child, 'exit'), once(stubborn.child, 'exit')])

  expect(await registry.killThread('a', 100)).toBe(2)
  expect((await ends).map(([, signal]) => signal)).toEqual(['SIGTERM', 'SIGKILL'])
  expect(recorded().map(entry => entry.pgid)).toEqual([other.pgid])

  const end = once(other.child, 'exit')
  await registry.killAll()
  await end
  expect(recorded()).toEqual([])
})

test('a later process ends what the list names, and a damaged list ends nothing', async () => {
  const left = await group('trap "" TERM')
  new ProcessGroupRegistry(folder).register('a', left.pgid)
  const end = once(left.child, 'exit')
  expect(new ProcessGroupRegistry(folder).reapOrphans()).toBe(1)
  await end
  expect(recorded()).toEqual([])

  // The first does not parse and the second is no array. In the third, null, 7 and "9" yield no
  // numeric pgid, while 1 and 0 pass that filter and are refused by `signalGroup`.
  for (const damaged of ['{"pgid":', '{}', '[null, 7, {"pgid": "9"}, {"pgid": 1}, {"pgid": 0}]']) {
    writeFileSync(file, damaged)
    expect(new ProcessGroupRegistry(folder).reapOrphans()).toBe(0)
    expect(recorded()).toEqual([])
  }
})

test.each([0, 1, -5, 2.5, Number.NaN])('group %s is never signalled', pgid => {
  expect(signalGroup(pgid, 'SIGCONT')).toBe(false)
})
