/*
 * Measures the whole application as its page sees it: sending a message, listing tasks, and
 * streaming a long answer. The first two are set against the round trip of a plain procedure, the
 * last against a scripted host that runs the daemon without the page. Times seen by the page are
 * taken with its own clock, so the cost of driving it from here is left out. The model's answer is
 * scripted before each turn that needs it.
 */
import { randomUUID } from 'node:crypto'
import type { PageBridge } from '../../src/shared/ipc/page-bridge.ts'
import type { ProcedureType } from '../../src/shared/ipc/procedure-messages.ts'
import { say } from '../../tests/harness/provider/model-script.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { startScriptedHost } from '../../tests/harness/scripted-host.ts'
import { compare, timed } from '../runner.ts'

const TASKS = 50
const DELTAS = 20_000

/**
 * Exists only in the page, so only functions that are evaluated there may use it.
 */
declare const api: PageBridge

const orvo = await startReadyOrvo()
const tasks: string[] = []
for (let made = 0; made < TASKS; made++) tasks.push((await orvo.createTask({ title: `Task ${made}` })).id)

/** The milliseconds from the page's request to the answer in the page. */
const roundTrip = (type: ProcedureType, path: string, json: object | null = null) =>
  orvo.page.evaluate(
    ({ type, path, json }) =>
      new Promise<number>((resolve, reject) => {
        const started = performance.now()
        // Ids below 0 are free: the interface counts its own requests from 1.
        const stop = api.procedures.onMessage(message => {
          // Other requests and the data of subscriptions pass by; any other message with this id
          // ends the wait.
          if (message.id !== -1 || message.kind === 'data') return
          stop()
          if (message.kind === 'error') reject(new Error(message.error.message))
          else resolve(performance.now() - started)
        })
        api.procedures.send({ kind: 'op', id: -1, type, path, input: json && { json } })
      }),
    { type, path, json },
  )
const plainProcedure = () => roundTrip('query', 'settings.get')
const message = (conversationId: string) => ({
  conversationId,
  clientMessageId: randomUUID(),
  parts: [{ v: 1, type: 'text', text: 'Tell me a story.' }],
})

/**
 * A copy to take from: with as many rounds as tasks, each message finds a task without earlier
 * turns.
 */
const unused = [...tasks]
await compare({
  what: "a message to an idle task until its receipt, against a procedure's round trip",
  async ours() {
    const task = unused.pop() ?? ''
    orvo.service.model([say('Once upon a time.')])
    const ms = await roundTrip('mutation', 'threads.send', message(task))
    // Waits outside the measured time, so that this turn does not run into the next round.
    await orvo.settled(task)
    return ms
  },
  baseline: plainProcedure,
  target: { times: 3 },
  rounds: TASKS,
})

await compare({
  what: `a list of ${TASKS} tasks in the page, against a procedure's round trip`,
  ours: () => roundTrip('query', 'conversations.list', {}),
  baseline: plainProcedure,
  target: { times: 3 },
  rounds: 101,
})

/**
 * 20,000 times 5 characters makes 100,000, the number that the page has to hear.
 */
const story = 'word '.repeat(DELTAS)
const host = await startScriptedHost()
await compare({
  what: `${DELTAS} text deltas from the provider to a listener in the page, against their way through the daemon alone`,
  async ours() {
    const { id } = await orvo.createTask()
    orvo.service.model([say(story)])
    const { ms, heard } = await orvo.page.evaluate(hearTurn, message(id))
    // Lost text would make the page look faster than it is, so the round fails.
    if (heard !== story.length) throw new Error(`The page heard ${heard} of ${story.length} characters.`)
    return ms
  },
  async baseline() {
    // A new thread for each round keeps earlier stories out of the conversation, and starting it
    // is not timed.
    const threadId = await host.startThread()
    host.model([say(story)])
    return timed(() => host.run(threadId, 'Tell me a story.'))
  },
  target: { times: 1.5 },
})
await host.end()
await orvo.end()

/** Runs in the page: sends a message, and counts the streamed characters until its turn has ended. */
function hearTurn(json: { conversationId: string }): Promise<{ ms: number; heard: number }> {
  return new Promise(resolve => {
    let [started, heard] = [0, 0]
    const stop = api.procedures.onMessage(message => {
      if (message.id !== -2 || message.kind !== 'data') return
      const { kind, text = '' } = (message.data as { json: { kind: string; text?: string } }).json
      heard += text.length
      // The message is sent only once the snapshot shows that the subscription is live, so no
      // delta can come before the listener. The clock starts here too.
      if (kind === 'snapshot') {
        started = performance.now()
        api.procedures.send({ kind: 'op', id: -1, type: 'mutation', path: 'threads.send', input: { json } })
      } else if (kind === 'turnCompleted') {
        // Stops listening before it ends the subscription, so that later messages change nothing.
        stop()
        api.procedures.send({ kind: 'abort', id: -2 })
        resolve({ ms: performance.now() - started, heard })
      }
    })
    // Opened after the listener is in place, or the snapshot that sets all going could be missed.
    api.procedures.send({
      kind: 'op',
      id: -2,
      type: 'subscription',
      path: 'conversations.messages',
      input: { json },
    })
  })
}
