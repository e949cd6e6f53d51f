/*
 * Sends messages and follows the answers back. One test goes through the started application and
 * reads the settled task; the other uses the runtime and calls the router directly, so it can open
 * many subscriptions while a scripted answer is still streaming. A pause in the model script holds
 * that answer open until the subscribers are in.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { createContextFactory } from '../../src/main/ipc/procedure-context.ts'
import { appRouter } from '../../src/main/ipc/router/app-router.ts'
import type { IpcSettings } from '../../src/shared/settings/settings.ts'
import { pause, say } from '../harness/provider/model-script.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'
import { startRuntime } from '../harness/runtime.ts'

test.each([
  [undefined, 'Hello, Ada.'],
  ['reply', 'I received “Good morning.”'],
])('a message from the page is answered and stored (fixture: %s)', async (fixture, answer) => {
  const orvo = await startReadyOrvo({ fixture })
  onTestFinished(orvo.end)
  expect((await orvo.query<IpcSettings>('settings.get')).onboardingCompletedAt).not.toBeNull()
  orvo.service.model([say(answer)])
  const { id } = await orvo.createTask({ cwd: orvo.workspace })
  expect(await orvo.send(id, 'Good morning.')).toMatchObject({ kind: 'started' })
  expect(await orvo.settled(id)).toMatchObject({ status: 'idle', preview: expect.stringContaining(answer) })
})

test('who subscribes in the middle of an answer gets each word once', async () => {
  const { runtime, service, createTask } = await startRuntime()
  const task = await createTask()
  // The text runs “0 1 2” up to “2999”. No word occurs twice, so a lost or repeated one changes
  // the result.
  const story = Array.from({ length: 3000 }, (_, word) => `${word} `).join('')
  const held = pause()
  service.model([say(story), held.here])
  await task.send('Count.')
  const context = createContextFactory(runtime)({ senderFrameUrl: 'app://app/' })
  const follow = async () => {
    const store = new Map<string, string>()
    for await (const event of await appRouter
      .createCaller(context)
      .conversations.messages({ conversationId: task.id })) {
      if (event.kind === 'itemCompleted' && event.item.type === 'agentMessage')
        return store.get(event.item.id)
      // A delta extends text that a snapshot or itemStarted has put there. Had neither come first,
      // the result would begin with “undefined” and the comparison would fail.
      if (event.kind === 'agentMessageDelta') store.set(event.itemId, store.get(event.itemId) + event.text)
      const items = event.kind === 'snapshot' ? event.items : event.kind === 'itemStarted' ? [event.item] : []
      for (const item of items) if (item.type === 'agentMessage') store.set(item.id, item.text)
    }
    return undefined
  }
  const followers = [follow()]
  // Adds a subscriber about every 10 ms, up to 30, so that they join at different points of the
  // answer.
  while (task.heard.filter(({ kind }) => kind === 'agentMessageDelta').length < 3000) {
    if (followers.length < 30) followers.push(follow())
    await sleep(10)
  }
  // Answered after every snapshot that was asked for above.
  await runtime.services.conversations.snapshot(task.id)
  held.release()
  // The set collapses equal results, so a single differing or undefined one is enough to fail.
  expect(new Set(await Promise.all(followers))).toEqual(new Set([story]))
})
