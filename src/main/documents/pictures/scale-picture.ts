import { serialQueue } from '../../../node/serial-queue.ts'
import type { Profiles } from '../../../platform/contract.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { createLogger } from '../../log/index.ts'
import drawScaled from './injected/draw-scaled.ts?script'

const log = createLogger('pictures')

const PARTITION = 'persist:orvo-pictures'
/** Pictures often come together, and an engine takes a moment to start. */
const IDLE_MS = 10_000
const TIMEOUT_MS = 60_000

/** Makes a WebP copy of a picture whose longer side is at most so long. Fails when the picture cannot be read. */
export type ScalePicture = (picture: Buffer, longestSide: number) => Promise<Buffer>

/**
 * Scales pictures in a web engine of their own, which reads every format that cameras and pages use. A file made to
 * harm its reader meets the engine's sandbox there, and not the process that holds the keys.
 */
export function pictureScaler(profiles: Pick<Profiles, 'open' | 'remove'>): ScalePicture {
  const queued = serialQueue()
  let idle: NodeJS.Timeout | undefined

  const endEngine = () =>
    queued(() => profiles.remove(PARTITION)).catch(error =>
      log.warn('pictures.engine_not_ended', { error: errMessage(error) }),
    )

  return (picture, longestSide) =>
    queued(async () => {
      clearTimeout(idle)
      try {
        const { page } = await (await profiles.open(PARTITION)).newView()
        const script = `new Promise(respond => {
          const base64 = "${picture.toString('base64')}", longestSide = ${longestSide};
          ${drawScaled}
        })`
        const scaled = await page.run(script, { timeoutMs: TIMEOUT_MS }).finally(() => page.close())
        if (typeof scaled !== 'string' || !scaled) throw new Error('The picture could not be drawn.')
        return Buffer.from(scaled, 'base64')
      } finally {
        idle = setTimeout(endEngine, IDLE_MS).unref()
      }
    })
}
