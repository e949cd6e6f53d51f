/*
 * Sweeps a scratch folder and a test database with the real `RetentionService`, and looks at what
 * is left. Age is simulated from two sides: `age` dates files back, and the clock that the service
 * reads is moved forward. Collecting artifacts and clearing caches do nothing here.
 */
import { chownSync, readdirSync, utimesSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testDatabases } from '../../db/databases.fixture.ts'
import { appendAudit, listAnchors, verifyChain } from '../../db/index.ts'
import { PathResolver } from '../../paths/index.ts'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import { DAY_MS } from './retention-policy.ts'
import { RetentionService } from './retention-service.ts'

function setUp() {
  const { root, write } = scratchFolder()
  const db = testDatabases().app
  // The service reads the time through a function, so a later change to `now` takes effect at its
  // next sweep.
  const clock = { now: Date.now() }
  const events: string[] = []
  const service = new RetentionService({
    db,
    paths: new PathResolver(root, 'dev'),
    artifacts: { collectGarbage: async () => {} },
    profiles: { clearCaches: async () => {} },
    temporaryFolder: join(root, 'tmp'),
    now: () => clock.now,
    log: ({ event }) => events.push(event),
  })
  // Sets the modification time, by which logs and temporary folders are judged. A folder must be
  // aged after its content is written, as writing would renew it.
  const age = (path: string, days: number) => utimesSync(path, 0, new Date(clock.now - days * DAY_MS))
  return {
    db,
    write,
    age,
    clock,
    events,
    service,
    names: (folder: string) => readdirSync(join(root, folder)).sort(),
  }
}

// Only root may give a folder away. At two days old it would be due, so its owner is what saves
// it.
test.runIf(process.getuid?.() === 0)('leaves what another user of the machine named like ours', async () => {
  const { write, age, service, names } = setUp()
  const theirs = dirname(write('tmp/orvo-office-theirs/a'))
  age(theirs, 2)
  chownSync(theirs, 1, 1)
  await service.sweep()
  expect(names('tmp')).toEqual(['orvo-office-theirs'])
})

test('removes old rotated logs, old office scratch and the copies of contents that are gone', async () => {
  const { write, age, service, names } = setUp()
  // The log in use stays however old it is, having no number. The other two lie on either side of
  // the 30 days.
  age(write('logs/main.log'), 99)
  age(write('logs/main.log.1'), 29)
  age(write('logs/main.log.3'), 31)
  age(dirname(write('tmp/orvo-office-probe-old/a')), 2)
  age(dirname(write('tmp/orvo-sbx-old/a')), 2)
  age(dirname(write('tmp/other/a')), 2)
  age(write('tmp/orvo-office-file'), 2)
  write('tmp/orvo-office-new/a')
  for (const folder of ['a'.repeat(16), 'b'.repeat(16), 'notes']) write(`artifact-reveals/${folder}/a`)

  // The second call comes while the first is still at work, and returns at once with a reason.
  const [first, second] = await Promise.all([service.sweep(), service.sweep()])
  expect(second.auditSkippedReason).toBe('a sweep is already running')
  expect(first).toMatchObject({ rotatedLogsRemoved: 1, officeTempRemoved: 1 })
  expect(names('logs')).toEqual(['main.log', 'main.log.1'])
  expect(names('tmp')).toEqual(['orvo-office-file', 'orvo-office-new', 'other'])
  // Without a list of the blobs, no copy is known to be orphaned.
  expect(names('artifact-reveals')).toHaveLength(3)
  // A copy's folder is named by the first 16 characters of its blob. Now "b…" has no blob and
  // goes, while "notes" does not have the form of such a name.
  write(`artifacts/blobs/${'a'.repeat(64)}`)
  await service.sweep()
  expect(names('artifact-reveals')).toEqual(['a'.repeat(16), 'notes'])
})

test.each([
  [-1, 'the clock moved backwards since the last sweep'],
  [8 * DAY_MS, 'the clock moved 8 days since the last sweep'],
])('after a jump of the clock by %i ms, one pass deletes nothing for its age', async (jump, reason) => {
  const { write, age, clock, service } = setUp()
  await service.sweep()
  age(write('logs/main.log.1'), 99)
  clock.now += jump
  expect(await service.sweep()).toMatchObject({ rotatedLogsRemoved: 0, clockAnomalyReason: reason })
  // Seven days are accepted where eight were not. After the jump of eight, this is 15 days from
  // the first sweep, so it passes only because the odd sweep has set a new point of comparison.
  clock.now += 7 * DAY_MS
  expect(await service.sweep()).toMatchObject({ rotatedLogsRemoved: 1, clockAnomalyReason: null })
})

test('purges a sealed audit segment once it is old, and only from a chain that verifies', async () => {
  const { db, clock, events, service } = setUp()
  // One day short of the 180 that are kept; the two days added later make it 181. Of the 10,001
  // rows the first 10,000 form the sealed segment.
  const at = clock.now - 179 * DAY_MS
  for (let row = 0; row <= 10_000; row++)
    appendAudit(db, { at, actor: 'user', kind: 'navigation', subject: 'a' })
  expect(await service.sweep()).toMatchObject({ auditSegmentsPurged: 0, auditSkippedReason: null })

  clock.now += 2 * DAY_MS
  // The table's triggers are removed so that the plain updates below run without them.
  for (const { name } of db.all(
    "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = 'audit_log'",
  )) {
    db.exec(`DROP TRIGGER ${name}`)
  }
  db.exec("UPDATE audit_log SET subject = 'forged' WHERE seq = 5")
  // The segment is old enough now, so the forged row alone holds the purge back.
  expect(await service.sweep()).toMatchObject({ auditRowsPurged: 0, auditSkippedReason: expect.any(String) })
  expect(events).toContain('retention.audit_chain_unverified')

  // With the old text back the chain verifies again, and the same segment goes.
  db.exec("UPDATE audit_log SET subject = 'a' WHERE seq = 5")
  expect(await service.sweep()).toMatchObject({ auditSegmentsPurged: 1, auditRowsPurged: 10_000 })
  expect(listAnchors(db)).toMatchObject([
    { policyVersion: 'logs-30d/audit-180d/v1', retainedFirstSeq: 10_001 },
  ])
  // The rows that remain, from 10,001 on, must still verify without those before them.
  expect((await verifyChain(db)).ok).toBe(true)
})

test('sweeps at its start and daily until it is stopped', () => {
  // Only the interval is faked, so that two days pass at once.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { service } = setUp()
  const sweep = vi.spyOn(service, 'sweep')
  service.start()
  vi.advanceTimersByTime(2 * DAY_MS)
  service.stop()
  vi.advanceTimersByTime(2 * DAY_MS)
  // One sweep at the start and one after each of two days; the two days after the stop add none.
  expect(sweep).toHaveBeenCalledTimes(3)
})
