import { createPublicKey, verify } from 'node:crypto'
import * as z from 'zod'
import { fault } from '../../fault.ts'
import { fetchBytes } from './fetch-bytes.ts'
import { isVersion } from './newer-version.ts'

/** Every system has an offer of its own: the archive of another would leave an application that cannot start. */
const SYSTEM = `${process.platform}-${process.arch}`
const MAX_BYTES = 64 * 1024
const WITHIN_MS = 30_000

const Offered = z.object({
  version: z.string().refine(isVersion),
  /** One archive of the whole application, by its name beside the offer: never a path, never another server. */
  files: z.tuple([
    z.object({
      url: z.string().regex(new RegExp(`^\\w[\\w.+-]*-${SYSTEM}\\.tar\\.gz$`)),
      sha512: z.string().optional(),
      size: z.int().positive(),
    }),
  ]),
})
export type Offered = z.output<typeof Offered>

/** What a feed offers to this system. It has to be signed with the other half of our key. */
export async function readOffer(feed: string, key: string, stopped: AbortSignal): Promise<Offered> {
  if (!key) throw fault('FAILED', 'This build has no key for updates.')
  const address = `${feed}/latest-${SYSTEM}.json`
  const limits = { maxBytes: MAX_BYTES, withinMs: WITHIN_MS, stopped }
  const offer = await fetchBytes(address, limits)
  if (!offer) throw fault('FAILED', 'The server answered 404.')
  const signature = await fetchBytes(`${address}.sig`, limits)
  const publicKey = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
  if (!signature || !verify(null, offer, publicKey, signature)) {
    throw fault('FAILED', 'The signature of the offer is missing or wrong.')
  }
  try {
    return Offered.parse(JSON.parse(offer.toString()))
  } catch (error) {
    throw fault('FAILED', 'The offer could not be parsed.', error)
  }
}
