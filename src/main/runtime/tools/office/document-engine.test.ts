/*
 * A scripted probe and a fake clock show when the engine asks again, when it reuses an answer and
 * what it says after a failure.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DocumentEngineStatus } from '../../../../shared/application.ts'
import { DocumentEngine } from './document-engine.ts'

const PRESENT = { available: true, missing: [] }
const LACKING: DocumentEngineStatus = { available: false, missing: ['Poppler'] }

test('a probe is shared and kept for a minute, and one that fails proves nothing', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const probe = vi
    .fn()
    .mockRejectedValueOnce(new Error('No.'))
    .mockResolvedValueOnce(LACKING)
    .mockResolvedValue(PRESENT)
  const engine = new DocumentEngine(probe)
  // The failed probe is answered with the presumed status and not cached, so the next call probes
  // again.
  expect(await engine.status()).toEqual(PRESENT)
  expect(await Promise.all([engine.status(), engine.status()])).toEqual([LACKING, LACKING])
  expect(await engine.status()).toEqual(LACKING)

  vi.advanceTimersByTime(60_000)
  // At exactly 60,000 ms the answer has expired. `snapshot` still returns it but starts the third
  // probe, which the `status` call below joins.
  expect(engine.snapshot()).toEqual(LACKING)
  expect(await engine.status()).toEqual(PRESENT)
  expect(probe).toHaveBeenCalledTimes(3)
})
