/*
 * Plays a remote deletion against a local account service: sign in, connect two cloud services,
 * let the first request fail in part, then retry. The service's list of seen requests shows which
 * calls each step made.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fails, json, startAccountService } from '../../../../tests/harness/provider/account-service.ts'
import { fakePlatform } from '../../../platform/fake.ts'
import { ManagedAccountStore } from '../../agent/account/managed-account-store.ts'
import { lazyConnectors } from '../../connectors/index.ts'
import { RemoteDeletion } from './remote-deletion.ts'

test('cloud connections end before the account, and a later retry spares those made since', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-deletion-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const service = await startAccountService()
  onTestFinished(service.end)
  const { secrets } = fakePlatform()
  const account = new ManagedAccountStore({ folder, secrets, origin: service.origin })
  const handle = await account.requestSignIn('ada@example.org')
  service.openMail()
  await account.pollSignIn(handle)
  const connectors = lazyConnectors({ folder, secrets, account, devFixtures: false })
  const deletion = new RemoteDeletion(folder, account, connectors)

  service.consent('gmail')
  service.consent('slack')
  // One failure is spent on the first disconnect, so "gmail" remains while "slack" is ended. The
  // next line keeps the account from being deleted too, which is why a note is written at all.
  service.answerOnce('POST /api/connect/disconnect', fails(500, 'Later.'))
  service.answerOnce('POST /api/account/delete', fails(500, 'Later.'))
  expect(await deletion.request()).toBe(false)
  expect(await deletion.pending()).toMatchObject({ remaining: ['gmail', 'account'] })

  // Forgets the requests so far, so that the check below sees those of the retry alone.
  service.seen.length = 0
  service.answerOnce('POST /api/account/delete', json({}))
  await deletion.retry()
  // No disconnect is sent, although the note still names "gmail". Deleting the account is enough
  // to complete the deletion and remove the note.
  expect(service.seen.map(({ route }) => route)).toEqual(['POST /api/account/delete'])
  expect(await deletion.pending()).toBeNull()
})
