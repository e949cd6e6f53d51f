/*
 * Runs the real store, the settings adapter and the early window reader against a file in a fresh
 * temporary folder. A test usually puts content in the file, opens a store on it, and compares the
 * document in memory, the view and the file. Because the store writes in the background, a test
 * has to wait for `flush` or for an adapter's `update` before it looks at the file.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  DEFAULT_AGENT,
  DEFAULT_APPEARANCE,
  DEFAULT_SETTINGS,
} from '../../shared/settings/default-settings.ts'
import { AppearanceSchema, createSettingsAdapter, SettingsPatchSchema, SettingsStore } from './index.ts'
import { DEFAULT_WINDOW, readStoredWindow } from './stored-window.ts'

let folder: string
let file: string
// Only the `data` folder is made, not the file, so a plain `SettingsStore.open(file)` meets a new
// install. `openWith` needs the folder, because `writeFileSync` does not create one.
beforeEach(() => {
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  folder = mkdtempSync(join(tmpdir(), 'orvo-settings-'))
  file = join(folder, 'data', 'settings.json')
  mkdirSync(join(folder, 'data'))
})
// `maxRetries` covers errors such as ENOTEMPTY, which a write that lands during the removal can
// cause.
afterEach(async () => {
  vi.restoreAllMocks()
  // A store may still be writing.
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
})
const stored = () => JSON.parse(readFileSync(file, 'utf8'))
/**
 * A string goes into the file as it is, which lets a test store broken JSON.
 */
const openWith = (content: unknown) => {
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return SettingsStore.open(file)
}
/** Writes fail while a folder stands in the file's place. */
const blockWrites = () => {
  // The file has to exist by now, since `rmSync` without `force` throws on a missing path. The
  // returned function clears the way for writes again.
  rmSync(file)
  mkdirSync(join(file, 'x'), { recursive: true })
  return () => rmSync(file, { recursive: true })
}

describe('opening', () => {
  test('a new install writes the defaults, and reads them back as they are', async () => {
    const store = await SettingsStore.open(file)
    await store.flush()
    expect(stored()).toEqual(store.current)
    // The mask drops the file type bits. What remains says that the owner may read and write, and
    // nobody else may do either.
    expect(statSync(file).mode & 0o777).toBe(0o600)
    expect(Object.keys(stored()).at(0)).toBe('schemaVersion')

    // The second `open` finds JSON equal to its own document, key order included, and so has
    // nothing to persist. Swapping in a new file would show as another inode.
    const untouched = statSync(file).ino
    await (await SettingsStore.open(file)).flush()
    expect(statSync(file).ino).toBe(untouched)
  })

  // Each row gives what is stored and the part of the repaired document that matters. In the
  // first, width 100 falls back to 1200 while height 900 stays.
  test.each([
    [
      'a bad member costs only itself',
      { window: { width: 100, height: 900 } },
      { window: { width: 1200, height: 900 } },
    ],
    [
      'a bad group costs only itself',
      { window: 5, model: { tier: 'pro' } },
      { window: { width: 1200 }, model: { tier: 'pro' } },
    ],
    [
      'a texture in one word',
      { appearance: { texture: 'grain', radiance: 1 } },
      { appearance: { texture: { step: 6 }, radiance: 1 } },
    ],
    ['an unknown texture', { appearance: { texture: 'silk' } }, { appearance: { texture: { step: 2 } } }],
    ['edits that had to ask', { agent: { autoApproveLowRiskEdits: false } }, { agent: { fileEdits: 'ask' } }],
    [
      'edits that were trusted',
      { agent: { autoApproveAll: true } },
      { agent: { fileEdits: 'auto-reversible' } },
    ],
    [
      'one bad domain',
      { privacy: { sensitiveDomains: ['a.example', 1] } },
      { privacy: { sensitiveDomains: [] } },
    ],
  ])('%s', async (_name, content, expected) => {
    // Version 1 makes each row pass through the migration as well, so the document has to come out
    // as version 2.
    const store = await openWith({ schemaVersion: 1, ...content })
    expect(store.current).toMatchObject({ schemaVersion: 2, ...expected })
    await store.flush()
    expect(stored()).toEqual(store.current)
  })

  // The two fail at different points. The first is cut off inside a string, so `JSON.parse`
  // throws; the second is valid JSON, but the schema does not accept a list. Either way the file
  // is renamed before the defaults are written, so its text survives.
  test.each(['{"agent": {"instructions": "Be bri', '["settings"]'])(
    'keeps the unusable file %s',
    async text => {
      const store = await openWith(text)
      await store.flush()
      expect(stored().agent).toEqual(DEFAULT_AGENT)
      expect(readFileSync(`${file}.damaged`, 'utf8')).toBe(text)
    },
  )

  // Size and position each count only as a pair. In the first row the width is a string, so the
  // good height 700 goes too, and y 0.5 takes x 5 with it. In the second, width 9 is under the
  // minimum of 400. The last two have no usable window or scheme, or do not parse.
  test.each([
    '{"window": {"width": "9", "height": 700, "x": 5, "y": 0.5}}',
    '{"window": {"width": 9, "height": 700}}',
    '{"window": null, "appearance": {"scheme": "dim"}}',
    '{"wind',
  ])('the window opens as on a new install where %s is stored', async text => {
    writeFileSync(file, text)
    expect(await readStoredWindow(file)).toEqual({ bounds: DEFAULT_WINDOW, scheme: 'system' })
  })
})

describe('the view', () => {
  test('shows a new install as the interface draws it before the settings arrive', async () => {
    expect(createSettingsAdapter({ settings: await SettingsStore.open(file) }).get()).toEqual(
      DEFAULT_SETTINGS,
    )
  })

  // Stored values that the interface does not offer must be shown as one that it does: `beta`
  // reads as `stable`, and `dev` as `canary`.
  test.each([
    [{ model: { tier: 'custom', effort: 'max' } }, { model: { tier: 'auto', effort: 'xhigh' } }],
    [{ updates: { channel: 'beta' } }, { updates: { ring: 'stable' } }],
    [{ updates: { channel: 'dev' } }, { updates: { ring: 'canary' } }],
    [{ privacy: { mode: 'standard', telemetry: true } }, { privacy: { mode: 'shared', usageMetrics: true } }],
  ])('shows the stored %j as %j', async (content, shown) => {
    expect(createSettingsAdapter({ settings: await openWith(content) }).get()).toMatchObject(shown)
  })

  test('every switch that it shows can be turned', async () => {
    const adapter = createSettingsAdapter({ settings: await SettingsStore.open(file) })
    // Goes one level deep and makes one patch for each boolean. `members ?? {}` is for a null
    // member such as `onboardingCompletedAt`, and the number in `version` has no entries.
    const switches = Object.entries(adapter.get()).flatMap(([group, members]) =>
      Object.entries(members ?? {})
        .filter(([, value]) => typeof value === 'boolean')
        .map(([name, value]) => ({ [group]: { [name]: !value } })),
    )
    // A switch that the patch schema does not name would be stripped, come back with its old value
    // and fail here.
    for (const turned of switches) {
      expect(await adapter.update(SettingsPatchSchema.parse(turned))).toMatchObject(turned)
    }
  })

  test('writes a change before it answers, and leaves the rest alone', async () => {
    const store = await openWith({ appearance: { reduceTransparency: true }, agent: { sandbox: false } })
    const committed = vi.fn()
    const heard = vi.fn()
    const adapter = createSettingsAdapter({ settings: store }, committed)
    const stop = adapter.onChange(heard)
    const appearance = { ...DEFAULT_APPEARANCE, radiance: 1 }
    const view = await adapter.update({
      appearance,
      agent: { webEnabledByDefault: false },
      updates: { ring: 'beta' },
    })
    // A patch replaces the appearance whole, which is why `reduceTransparency` turns false, but it
    // merges the other groups: `sandbox` and `autoCheck` keep their values.
    expect(stored()).toMatchObject({
      appearance: { radiance: 2, reduceTransparency: false },
      agent: { sandbox: false, webEnabledByDefault: false },
      updates: { channel: 'beta', autoCheck: true },
    })
    expect(view.appearance).toEqual(appearance)
    // The first argument still has the radiance from before the change, not the 1 just written.
    expect(committed.mock.calls[0]?.[0].appearance.radiance).toBe(0.2)
    stop()
    await adapter.update({ onboardingCompletedAt: 5 })
    // One call, not two: the listener was removed before the second change, which still reached
    // the file.
    expect([heard.mock.calls.length, stored().onboardingCompletedAt]).toEqual([1, 5])
  })

  test('a change that cannot be saved takes back itself and nothing else', async () => {
    const store = await openWith({ agent: { instructions: 'mine' } })
    // Lets the write that follows the repair finish, so that it does not run into the blocked
    // path.
    await store.flush()
    const adapter = createSettingsAdapter({ settings: store })
    const unblock = blockWrites()
    const failing = [
      adapter.update({ agent: { instructions: 'a' }, model: { effort: 'low' } }),
      adapter.update({ agent: { instructions: 'b' } }),
    ]
    // This goes past the adapter while both of its updates are unsettled. It sets `effort` over
    // the `low` of the first one, so taking that one back must not touch it.
    store.update({ window: { width: 1000 }, model: { effort: 'max' } })
    for (const update of failing) {
      await expect(update).rejects.toMatchObject({
        code: 'CONFLICT',
        message: 'Orvo could not save that setting. Your previous setting was restored.',
      })
    }
    expect(store.current).toMatchObject({
      agent: { instructions: 'mine' },
      model: { effort: 'max' },
      window: { width: 1000 },
    })

    unblock()
    // Each write holds the whole document, so this one also brings the window width from the
    // blocked time into the file.
    await adapter.update({ model: { tier: 'lite' } })
    expect(stored()).toEqual(store.current)
  })

  test('a change whose owner cannot follow it is taken back too', async () => {
    const store = await SettingsStore.open(file)
    const refuse = () => Promise.reject(new Error('no feed'))
    await expect(
      createSettingsAdapter({ settings: store }, refuse).update({ updates: { ring: 'canary' } }),
    ).rejects.toThrow()
    // There is no `flush` before this, so the old ring has to be in the file by the time the
    // update rejects.
    expect(stored().updates.channel).toBe('stable')
  })
})

test('a request names what it changes, and an appearance is always whole', () => {
  expect(SettingsPatchSchema.parse({ agent: { sandbox: false }, window: { width: 1 } })).toEqual({
    agent: { sandbox: false },
  })
  // `custom` can be stored, but the interface cannot ask for it.
  expect(SettingsPatchSchema.safeParse({ model: { tier: 'custom' } }).success).toBe(false)
  expect(SettingsPatchSchema.parse({ appearance: { radiance: 7, accent: { hue: 9 } } }).appearance).toEqual({
    ...DEFAULT_APPEARANCE,
    accent: { ...DEFAULT_APPEARANCE.accent, hue: 9 },
  })
  expect(AppearanceSchema.parse(null)).toEqual(DEFAULT_APPEARANCE)
})
