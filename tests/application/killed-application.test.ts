import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { closeDb, listMessages, openDb } from '../../src/main/db/index.ts'
import { LOCAL_USER_ID } from '../../src/shared/identifiers.ts'
import type { ConversationSnapshot } from '../../src/shared/ipc/execution-events.ts'
import { messageText } from '../../src/shared/tasks/message-parts.ts'
import { startAccountService } from '../harness/provider/account-service.ts'
import { say } from '../harness/provider/model-script.ts'
import { type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/** Few, because each costs a start. After a change to sending or to the queue, run it with a hundred. */
const KILLS = Number(process.env.ORVO_CRASHES ?? 3)
const TASKS = 4
const MESSAGES = 10

test('whenever the application is killed, no message that got its receipt is lost or doubled', {
  timeout: 60_000 * (KILLS + 1),
}, async () => {
  const home = tempFolder()
  const service = await startAccountService()
  service.model(...Array.from({ length: KILLS * TASKS * MESSAGES }, () => [say('Yes.')]))
  let orvo = await startReadyOrvo({ home, service })
  onTestFinished(async () => {
    await orvo.end()
    await service.end()
  })
  const tasks = await Promise.all(
    Array.from({ length: TASKS }, async () => ({ ...(await orvo.createTask()), receipted: [] as string[] })),
  )

  for (let kill = 0; kill < KILLS; kill++) {
    // With pauses of all lengths, messages find their task idle, running and behind a queue.
    const senders = tasks.map(async ({ id, receipted }) => {
      for (let sent = 0; sent < MESSAGES; sent++) {
        const text = randomUUID()
        await orvo.send(id, text)
        receipted.push(text)
        await sleep(Math.random() * 80)
      }
    })
    const cutOff = Promise.allSettled(senders)
    await sleep(Math.random() * 800)
    process.kill(orvo.pid, 'SIGKILL')
    await cutOff
    await orvo.end()
    orvo = await startReadyOrvo({ home, service })
    // Killed before it is up three times in a row, it would offer its repair in place of the next start.
    while (!orvo.printed().includes('boot.phase.ok {"phase":"ready"')) await sleep(20)
  }

  for (const { id, threadId, receipted } of tasks) {
    const summary = () => orvo.query('conversations.get', { conversationId: id })
    const atRest = { status: expect.stringMatching(/idle|error/), queuedMessages: 0 }
    await expect.poll(summary).toMatchObject(atRest)
    const { items } = await orvo.query<Pick<ConversationSnapshot, 'items'>>('threads.items', {
      threadId,
      limit: 500,
    })
    const shown = items.flatMap(item => (item.type === 'userMessage' ? messageText(item.parts) : []))
    const stored = storedBy(orvo, id)
    // A message whose receipt was cut off may or may not have arrived.
    expect(stored.filter(text => receipted.includes(text))).toEqual(receipted)
    expect(shown.filter(text => receipted.includes(text)).slice(-50)).toEqual(receipted.slice(-50))
    expect(new Set(shown).size).toBe(shown.length)
  }
})

function storedBy({ root }: ReadyOrvo, conversationId: string): string[] {
  const db = openDb({ path: join(root, 'app.sqlite'), readOnly: true })
  const messages = listMessages(db, conversationId, { limit: 1000 })
  closeDb(db)
  return messages.filter(({ authorId }) => authorId === LOCAL_USER_ID).map(({ parts }) => messageText(parts))
}
