/*
 * Exercises the ledger through a real file in a fresh temporary folder. Reopening the file stands
 * for the next launch, so what a test reads back has been through the disk and through
 * normalisation.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BootLedger } from './boot-ledger.ts'

let folder: string
let file: string
beforeEach(() => {
  // Keeps anything written to stderr during these tests out of the test output.
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  folder = mkdtempSync(join(tmpdir(), 'orvo-ledger-'))
  file = join(folder, 'boot-ledger.json')
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

test('three starts that end early are a boot loop, until another version comes', () => {
  // Each round opens the file anew, reads 0, 1 and then 2, and stores one more. The third attempt
  // stores 3, which reaches the threshold only for the launch after it.
  for (const failures of [0, 1, 2]) {
    const ledger = BootLedger.open(file, '1.2.0')
    expect([ledger.snapshot.consecutiveFailures, ledger.inBootLoop]).toEqual([failures, false])
    ledger.beginAttempt()
  }
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(BootLedger.open(file, '1.2.0').inBootLoop).toBe(true)
  expect(BootLedger.open(file, '1.3.0').snapshot).toMatchObject({ version: '1.3.0', consecutiveFailures: 0 })
})

test('neither a good start nor one that the person ended counts against the version', () => {
  BootLedger.open(file, '1.0.0').beginAttempt()
  const ended = BootLedger.open(file, '1.0.0')
  // Nothing has begun on this instance, so this changes nothing. The count then goes from 1 to 2
  // and back to 1, and the second withdrawal below is again without effect.
  ended.withdrawAttempt()
  ended.beginAttempt()
  ended.withdrawAttempt()
  ended.withdrawAttempt()
  expect(BootLedger.open(file, '1.0.0').snapshot.consecutiveFailures).toBe(1)

  const good = BootLedger.open(file, '1.0.0')
  good.beginAttempt()
  good.markGood()
  // markGood has already closed the attempt, so this takes nothing off.
  good.withdrawAttempt()
  expect(BootLedger.open(file, '1.0.0').snapshot).toMatchObject({
    consecutiveFailures: 0,
    lastGoodVersion: '1.0.0',
  })
})

test('keeps the ten newest bad versions, each once', () => {
  // Eleven versions go in and the oldest, 1.0.0, drops out. Marking 1.10.0 again finds it listed
  // and writes nothing.
  for (let n = 0; n < 11; n++) BootLedger.open(file, `1.${n}.0`).markCurrentVersionBad()
  BootLedger.open(file, '1.10.0').markCurrentVersionBad()
  const { badVersions } = BootLedger.open(file, '1.10.0').snapshot
  expect([badVersions.length, badVersions.at(0), badVersions.at(-1)]).toEqual([10, '1.1.0', '1.10.0'])
})

// Fractions are cut off, numbers are held between 0 and 1000, and a numeric string counts as no
// number. Broken JSON and a bare null both read as an empty ledger.
test.each([
  ['{"consecutiveFailures": 2.7}', 2],
  ['{"consecutiveFailures": -5}', 0],
  ['{"consecutiveFailures": 5000}', 1000],
  ['{"consecutiveFailures": "3"}', 0],
  ['{"consecutiveF', 0],
  ['null', 0],
])('a file that holds %s counts as %i failures', (text, failures) => {
  writeFileSync(file, text)
  expect(BootLedger.open(file, '1.0.0').snapshot).toEqual({
    version: '1.0.0',
    consecutiveFailures: failures,
    lastGoodVersion: null,
    lastAttemptAt: 0,
    badVersions: [],
  })
  // Opening only reads: even a file with unusable content stays as it was until the first change.
  expect(readFileSync(file, 'utf8')).toBe(text)
})

test('a ledger that cannot be written stops nobody', () => {
  const ledger = BootLedger.open(join(folder, 'gone', 'boot-ledger.json'), '1.0.0')
  ledger.beginAttempt()
  // The state in memory changes before the write is tried, so the count holds even without a file.
  expect(ledger.snapshot.consecutiveFailures).toBe(1)
})
