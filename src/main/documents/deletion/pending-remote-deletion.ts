import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { replaceFile } from '../../../node/replace-file.ts'
import { type SealedEnvelope, sealedEnvelope } from '../../agent/secrets/sealed-envelope.ts'
import { PENDING_REMOTE_DELETION_FILE } from '../../paths/index.ts'

const PENDING_REMOTE_DELETION_MAX_AGE_MS = 30 * 24 * 60 * 60_000

const storedDeletion = z.object({
  requestedAt: z.number().catch(0),
  remaining: z
    .array(z.unknown())
    .catch([])
    .transform(names => names.filter(name => typeof name === 'string')),
  /** Opens the account that is to be deleted. It is kept for as long as another try is allowed. */
  session: sealedEnvelope.optional().catch(undefined),
})
type StoredDeletion = z.infer<typeof storedDeletion>

export async function readPendingRemoteDeletion(root: string): Promise<StoredDeletion | null> {
  try {
    return storedDeletion.parse(JSON.parse(await readFile(fileIn(root), 'utf8')))
  } catch {
    return null // Nothing is pending, or nothing that could be understood.
  }
}

export const writePendingRemoteDeletion = (root: string, pending: StoredDeletion): Promise<void> =>
  replaceFile(fileIn(root), `${JSON.stringify(pending, null, 2)}\n`)

type RemoteDeletionOutcome = 'nothing-pending' | 'still-pending' | 'abandoned' | 'completed'

/** Tries once more. `deleteRemote` returns what remains after it. */
export async function completePendingRemoteDeletion(
  root: string,
  deleteRemote: (session: SealedEnvelope) => Promise<string[]>,
): Promise<RemoteDeletionOutcome> {
  const pending = await readPendingRemoteDeletion(root)
  if (!pending) return 'nothing-pending'
  const { session, ...told } = pending
  if (!session) return 'still-pending'
  // What cannot be written or removed here is met again at the next start.
  if (Date.now() - pending.requestedAt > PENDING_REMOTE_DELETION_MAX_AGE_MS) {
    await writePendingRemoteDeletion(root, told).catch(() => {})
    return 'abandoned'
  }
  if ((await deleteRemote(session)).length > 0) return 'still-pending'
  await rm(fileIn(root), { force: true }).catch(() => {})
  return 'completed'
}

const fileIn = (root: string): string => join(root, PENDING_REMOTE_DELETION_FILE)
