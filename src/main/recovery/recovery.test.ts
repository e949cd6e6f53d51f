/*
 * Runs the recovery dialog, and the choices made in it, against a real temporary folder and a fake
 * shell that presses scripted buttons. Tests start from one shared request, a corrupt database in
 * the `db-open` phase, and spread their own failure over it. `showRecoveryDialog` turns a pressed
 * button into a choice and `applyRecoveryChoice` carries a choice out and says how the process
 * should go on. The folder is made anew before each test and removed afterwards, because tests
 * write a ledger and settings into it and rename the data folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PathResolver } from '../paths/index.ts'
import { applyRecoveryChoice, BootLedger, showRecoveryDialog } from './index.ts'
import type { RecoveryRequest } from './recovery-request.ts'

let folder: string
let request: RecoveryRequest
beforeEach(() => {
  // Swallows what is printed during a test, until `restoreAllMocks` puts the real writers back.
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  // The data folder lies one level below the temporary one, so a renamed data folder lands beside
  // its old place, where the last test can list it and the cleanup still removes it.
  folder = mkdtempSync(join(tmpdir(), 'orvo-recovery-'))
  const paths = new PathResolver(join(folder, 'Orvo'), 'stable')
  mkdirSync(paths.root)
  // The outer error only says that the start failed. The reason sits in `cause`, which is where
  // the table test below puts its error codes.
  const error = new Error('boot failed', { cause: new Error('file is not a database') })
  request = {
    phase: 'db-open',
    code: 'db-corrupt',
    paths,
    ledger: undefined,
    error,
    degradable: true,
    canSetAside: true,
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/** A shell whose person presses the given buttons, one after another, and then closes the box. */
function shellPressing(...labels: string[]) {
  // Collects the boxes in the order shown, so a test can check both what was offered and how often
  // the dialog came back.
  const boxes: { detail: string; buttons: string[] }[] = []
  const copied: string[] = []
  return {
    boxes,
    copied,
    app: { version: '1.2.0', versions: { shell: '1', engine: '2', runtime: '3' }, packaged: true },
    dialogs: {
      async message(box: { detail: string; buttons: string[]; cancelId: number }) {
        boxes.push(box)
        // Each box uses up one label. Once none are left, the answer is the box's own `cancelId`,
        // as if the person had closed it.
        const label = labels.shift()
        // The answer is a position among the buttons: with the four offered in the first test,
        // "Open read-only" gives 2. A label that the box does not offer gives -1, which presses
        // nothing.
        return label ? box.buttons.indexOf(label) : box.cancelId
      },
    },
    clipboard: {
      async writeText(text: string) {
        copied.push(text)
      },
    },
  }
}

test('offers only the ways out that the failure allows', async () => {
  const shell = shellPressing('Open read-only')
  expect(await showRecoveryDialog(shell, request)).toBe('continue-degraded')
  expect(shell.boxes[0]?.buttons).toEqual([
    'Quit',
    'Set data aside and restart',
    'Open read-only',
    'Copy diagnostics',
  ])

  // A refused folder may be the application itself, or one that a whole life is kept in.
  const refused = shellPressing()
  // `as const` keeps `code` a literal, without which the spread object would not fit
  // `RecoveryRequest`.
  const refusal = { ...request, code: 'path-refused', degradable: false, canSetAside: false } as const
  await showRecoveryDialog(refused, refusal)
  expect(refused.boxes[0]?.buttons).toEqual(['Quit', 'Copy diagnostics'])
  // The text that explains setting the data aside has to go together with its button.
  expect(refused.boxes[0]?.detail).not.toContain('renames')

  // The ledger has to be on disk before `BootLedger.open` reads it: three failed starts of 1.2.0,
  // with 1.1.0 as the last version that worked.
  writeFileSync(
    request.paths.bootLedgerFile,
    JSON.stringify({ version: '1.2.0', consecutiveFailures: 3, lastGoodVersion: '1.1.0' }),
  )
  const ledger = BootLedger.open(request.paths.bootLedgerFile, '1.2.0')
  const looping = shellPressing('Reinstall the previous version')
  const loop: RecoveryRequest = { ...request, code: 'boot-loop', degradable: false, ledger }
  expect(await showRecoveryDialog(looping, loop)).toBe('roll-back')
  // This request is not degradable, so the read-only way out is missing although a rollback is
  // offered.
  expect(looping.boxes[0]?.buttons).not.toContain('Open read-only')
  // Rolling back ends in `quit`, not in a relaunch, and the ledger now lists the running version,
  // 1.2.0, as bad.
  expect(await applyRecoveryChoice({ endEngines: async () => {} }, 'roll-back', loop)).toBe('quit')
  expect(ledger.snapshot.badVersions).toEqual(['1.2.0'])
})

test('copies the report as often as wished, and quits when the box is closed', async () => {
  const shell = shellPressing('Copy diagnostics', 'Copy diagnostics')
  expect(await showRecoveryDialog(shell, request)).toBe('quit')
  // Two presses of the copy button each bring the box back, and the third box is closed: three
  // boxes, two copies.
  expect(shell.boxes).toHaveLength(3)
  // Reads the second copy, which shows that copying again still gives a full report.
  // `consecutiveFailures` is null because the shared request has no ledger.
  expect(JSON.parse(shell.copied[1] ?? '')).toMatchObject({
    product: 'Orvo',
    engineVersion: '2',
    channel: 'stable',
    phase: 'db-open',
    consecutiveFailures: null,
    error: { message: 'boot failed', cause: { message: 'file is not a database' } },
  })
})

// The third column is the code on the error's cause, not the code of the request. An empty one
// matches no remedy, so those rows show the first sentence alone, or the snapshot sentence when
// `degradable` is false; the last row inherits true from the shared request.
test.each<[string, Partial<RecoveryRequest>, code: string, told: string]>([
  [
    'what the person can install',
    { code: 'window-create-failed' },
    'NO_ENGINE',
    'The main window could not be created. No Chromium was found.',
  ],
  [
    'a folder that is read-only, and not its place',
    { code: 'path-refused' },
    'EROFS',
    'The data folder could not be prepared. The data folder, or a file in it, may not be written to.',
  ],
  [
    'a full disk, and no damage',
    { code: 'db-corrupt' },
    'SQLITE_FULL',
    'The local database could not be opened. There is no space left on the disk.',
  ],
  [
    'a full disk, whatever it has stopped',
    { code: 'unknown', phase: 'logging' },
    'ENOSPC',
    'Startup stopped during the "logging" step. There is no space left on the disk.',
  ],
  [
    'a snapshot that is back',
    { code: 'db-migration-failed', degradable: false },
    '',
    'An update to the local database did not finish. The pre-update snapshot has been put back.',
  ],
  [
    'a snapshot that is not',
    { code: 'db-migration-failed' },
    '',
    'An update to the local database did not finish.',
  ],
])('names %s', async (_case, failure, code, told) => {
  const shell = shellPressing()
  // The message is the same in all rows, but only `NO_ENGINE` passes it on to the person. The disk
  // and permission codes replace it with a fixed sentence.
  const cause = Object.assign(new Error('No Chromium was found.'), { code })
  await showRecoveryDialog(shell, { ...request, ...failure, error: new Error('x', { cause }) })
  // Only the first line is compared: what failed, followed by the remedy if there is one.
  expect(shell.boxes[0]?.detail.split('\n')[0]).toBe(told)
})

test('sets the data folder aside once the web engine has let go of it', async () => {
  writeFileSync(request.paths.settingsFile, 'mine')
  // Runs at the moment the engines are told to end, and fails if the folder has been moved by
  // then. The check that it was called at all matters, since otherwise this expectation might
  // never run.
  const endEngines = vi.fn(async () => expect(existsSync(request.paths.root)).toBe(true))
  expect(await applyRecoveryChoice({ endEngines }, 'move-aside-and-relaunch', request)).toBe('relaunch')
  expect(endEngines).toHaveBeenCalled()
  // Exactly one entry may be left in the parent: the renamed folder, with its contents untouched
  // and nothing under the old name.
  const [aside, ...others] = readdirSync(folder)
  expect([aside, others]).toEqual([expect.stringMatching(/^Orvo\.broken-\d+$/), []])
  expect(readdirSync(join(folder, aside ?? ''))).toEqual(['settings.json'])

  // The folder has already been moved by the first call, so there is nothing to set aside, and the
  // outcome is `quit` instead of another relaunch.
  expect(await applyRecoveryChoice({ endEngines: async () => {} }, 'move-aside-and-relaunch', request)).toBe(
    'quit',
  )
})
