/*
 * Follows the note of an unfinished remote deletion through its life on disk: written with a
 * session, tried again, stripped of the session once it is too old, and read back even when
 * damaged. Each test has a fresh folder.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { PENDING_REMOTE_DELETION_FILE } from '../../paths/index.ts'
import {
  completePendingRemoteDeletion,
  readPendingRemoteDeletion,
  writePendingRemoteDeletion,
} from './pending-remote-deletion.ts'

const DAY_MS = 24 * 60 * 60_000
const session = { ciphertext: 'sealed', version: 1 as const }

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'orvo-pending-'))
  // Vitest runs a function returned from beforeEach as the cleanup after each test.
  return () => rmSync(root, { recursive: true })
})

test('what remains is tried again with its session for thirty days, and remembered for good', async () => {
  // Just the date is faked, so timers that file access may rely on keep running.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pending = { requestedAt: Date.now(), remaining: ['github', 'account'] }
  await writePendingRemoteDeletion(root, { ...pending, session })
  const deleteRemote = vi.fn(async () => ['account'])
  const tryAgain = () => completePendingRemoteDeletion(root, deleteRemote)

  // Exactly thirty days is still in time, since the age has to be greater than the limit. One more
  // millisecond ends the tries.
  vi.advanceTimersByTime(30 * DAY_MS)
  expect(await tryAgain()).toBe('still-pending')
  expect(deleteRemote).toHaveBeenCalledExactlyOnceWith(session)
  vi.advanceTimersByTime(1)
  // The first call rewrites the note without its session. The second finds no session, so it
  // reports the rest as pending without asking the service.
  expect([await tryAgain(), await tryAgain()]).toEqual(['abandoned', 'still-pending'])
  expect(deleteRemote).toHaveBeenCalledOnce()
  expect(JSON.parse(readFileSync(join(root, PENDING_REMOTE_DELETION_FILE), 'utf8'))).toEqual(pending)
})

test.each<[string, object | null]>([
  ['no JSON', null],
  ['[]', null],
  [
    '{"requestedAt":"now","remaining":["account",7],"session":"torn"}',
    { requestedAt: 0, remaining: ['account'] },
  ],
])('a note reads as far as it makes sense: %s', async (text, pending) => {
  writeFileSync(join(root, PENDING_REMOTE_DELETION_FILE), text)
  expect(await readPendingRemoteDeletion(root)).toEqual(pending)
})
