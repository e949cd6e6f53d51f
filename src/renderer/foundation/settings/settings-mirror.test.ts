/*
 * Runs the settings mirror over a mocked link whose writes the tests settle by hand, in an order
 * of their choosing. The mirror's follow is not called. What it shows therefore comes from the
 * cached copy, the patches and the answers to the writes.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_APPEARANCE, DEFAULT_SETTINGS } from '../../../shared/settings/default-settings.ts'
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import { removeKey, STORAGE_KEYS, writeJson } from '../storage/index.ts'
import { createSettingsMirror } from './settings-mirror.ts'

const writes = vi.hoisted(() => [] as { resolve(view: IpcSettings): void; reject(error: Error): void }[])
vi.mock('../link/index.ts', () => ({
  hasBridge: () => true,
  mutatePath: () => new Promise((resolve, reject) => writes.push({ resolve, reject })),
}))
// Updates also cache the tier, so without this a case would begin with the tier of the one before
// and not with "auto".
beforeEach(() => {
  writes.length = 0
  removeKey(STORAGE_KEYS.modelTier)
})

// In the first row write 1 is confirmed first, so the later answer "lite" is older and ignored. In
// the third "lite" is confirmed but stays hidden until write 1 has failed.
test.each([
  // Write 0 chooses "lite", write 1 then "pro". The settings began with "auto".
  { outcomes: ['1 saved', '0 saved'], shown: ['pro', 'pro'] },
  { outcomes: ['0 failed', '1 saved'], shown: ['pro', 'pro'] },
  { outcomes: ['0 saved', '1 failed'], shown: ['pro', 'lite'] },
  { outcomes: ['0 failed', '1 failed'], shown: ['pro', 'auto'] },
])(
  'of two writes the newest wins, and what was never saved is taken back: $outcomes',
  async ({ outcomes, shown }) => {
    const { getState } = createSettingsMirror()
    const tiers = ['lite', 'pro'] as const
    const settled = tiers.map(tier => Promise.allSettled([getState().update({ model: { tier } })]))
    expect(getState()).toMatchObject({ settings: { model: { tier: 'pro', effort: 'xhigh' } } })

    const seen = []
    for (const outcome of outcomes) {
      const write = outcome.startsWith('0') ? 0 : 1
      if (outcome.endsWith('failed')) writes[write]?.reject(new Error('The disk is full.'))
      else writes[write]?.resolve({ ...DEFAULT_SETTINGS, model: { tier: tiers[write], effort: 'low' } })
      await settled[write]
      seen.push(getState().settings.model.tier)
    }
    expect(seen).toEqual(shown)
    // A write that succeeds after a failure leaves the error standing.
    expect(getState().error !== null).toBe(outcomes.join().includes('failed'))
  },
)

test.each([null, 'dark', { scheme: 'dark' }, { ...DEFAULT_APPEARANCE, accent: { hue: 'red' } }])(
  'a damaged copy of the appearance gives the default: %j',
  damaged => {
    writeJson(STORAGE_KEYS.appearance, damaged)
    expect(createSettingsMirror().getState().settings.appearance).toEqual(DEFAULT_APPEARANCE)
  },
)
