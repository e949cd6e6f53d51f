/*
 * Sends one message to a ready Orvo, without a fixture and with one, and checks that the turn
 * starts, settles as idle and leaves the answer in the conversation's preview.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { IpcSettings } from '../src/shared/settings.ts'
import { say } from './harness/model-script.ts'
import { startReadyOrvo } from './harness/ready-orvo.ts'

test.each([
  [undefined, 'Hello, Ada.'],
  ['reply', 'I received “Good morning.”'],
])('a message from the page is answered and stored (fixture: %s)', async (fixture, answer) => {
  const orvo = await startReadyOrvo({ fixture })
  onTestFinished(orvo.end)
  expect((await orvo.query<IpcSettings>('settings.get')).onboardingCompletedAt).not.toBeNull()
  // The script is handed over before the send, because the turn starts with it.
  orvo.service.model([say(answer)])
  const { id } = await orvo.createTask({ cwd: orvo.workspace })
  expect(await orvo.send(id, 'Good morning.')).toMatchObject({ kind: 'started' })
  expect(await orvo.settled(id)).toMatchObject({ status: 'idle', preview: expect.stringContaining(answer) })
})
