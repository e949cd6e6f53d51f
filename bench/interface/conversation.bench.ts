/*
 * Fills one task with many turns from a scripted model, measures the interface on it against a
 * bare plain-text view of the same messages, and prints six comparisons. The statements at the top
 * run strictly in order: the turns are answered one by one, `measure` then alternates baseline and
 * own runs, and the reports only read the collected figures, after the application has ended.
 * `newestTurn` is the state that sending shares: each started turn is kept there, so that a later
 * message can replace it.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { SendReceipt } from '../../src/shared/tasks/tasks.ts'
import { goTo, untilReady } from '../../tests/harness/page/interface.ts'
import { paced } from '../../tests/harness/provider/account-service.ts'
import { say } from '../../tests/harness/provider/model-script.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { compare, median } from '../runner.ts'
import { openTask, takeKeyTimes, watchKeys, watchStream } from './conversation-page.js'

const TURNS = 200
const DELTAS = 20_000
const STREAM_SECONDS = 6
const ROUNDS = 3
const KEY_PAUSE_MS = 100
/** One word, so that it is one delta. */
const LAST_WORD = 'Finis.'

const orvo = await startReadyOrvo()
const { page, service } = orvo
const { id: conversationId } = await orvo.createTask()
let newestTurn: string | undefined

// One turn must settle before the next is sent, since each call sets the model's script anew.
for (let turn = 0; turn < TURNS; turn++) await answerWith(section(turn))
const runs = { ours: [] as Figures[], baseline: [] as Figures[] }
for (let round = 0; round < ROUNDS; round++) {
  runs.baseline.push(await measure(true))
  runs.ours.push(await measure(false))
}
await orvo.end()

await report(`opening a task of ${TURNS} turns, against the same window showing plain text`, 'openMs', 4)
// The factor is the inverse of a rate: 1 / 0.8 lets a frame last 1.25 times the baseline's, which
// is 80% of its frame rate.
await report(`a frame while ${DELTAS} deltas stream in ${STREAM_SECONDS} s`, 'frameMs', 1 / 0.8)
await report('the time that it takes to have one second outside long tasks', 'freeSecondMs', 1 / 0.9)
await report("from the message to the stream's end on screen", 'streamMs', 1.15)
await report('key to paint, idle', 'idleKeyMs', 3)
await report('key to paint while streaming', 'streamingKeyMs', 3)

type Figures = Awaited<ReturnType<typeof measure>>

/** One run gives all the figures, so the runs are made first and each comparison reads its own. */
function report(what: string, figure: keyof Figures, times: number): Promise<void> {
  // `compare` runs a single round here, so its own median is that of one value; the real median,
  // over the three runs, is taken in this line.
  const from = (made: Figures[]) => async () => median(made.map(run => run[figure]))
  return compare({
    what,
    ours: from(runs.ours),
    baseline: from(runs.baseline),
    target: { times: Number(times.toFixed(2)) },
    rounds: 1,
  })
}

async function measure(plain: boolean) {
  // `openTask` looks for these words in the last message, so they must be the newest answer before
  // the page opens the task.
  await answerWith('Ready to begin.', { replacing: true })
  await goTo(page, '/')
  // Loading anew removes the plain sheet, the key listener and the subscription that the run
  // before left in the page.
  await page.reload()
  await untilReady(page)
  await sleep(1000)
  const openMs = await page.evaluate(openTask, { conversationId, lastWords: 'Ready to begin.', plain })
  await untilDrawn()

  await page.locator('textarea').last().focus()
  await page.evaluate(watchKeys)
  const idleKeyMs = await typeUntil(sleep(2000))

  // The pace is 20,000 / 6, or about 3333.
  service.model(paced([say(longAnswer())], DELTAS / STREAM_SECONDS))
  // Not awaited yet: the watch has to run before the message is sent, so that its time includes
  // the sending. It cannot end at once, because the newest answer is still the short one.
  const stream = page.evaluate(watchStream, { lastWords: LAST_WORD, plain })
  await send({ replacing: true })
  const streamingKeyMs = await typeUntil(stream)
  const { ms, frames, longTaskMs } = await stream
  await orvo.settled(conversationId)
  // With 6000 ms in all and 1500 ms of them in long tasks, 4500 ms were free, so one free second
  // took 1000 * 6000 / 4500, or 1333 ms.
  const freeSecondMs = (1000 * ms) / (ms - longTaskMs)
  return { openMs, idleKeyMs, streamingKeyMs, streamMs: ms, frameMs: ms / frames, freeSecondMs }
}

/** The older turns follow the newest in steps. */
async function untilDrawn(): Promise<void> {
  const messages = page.locator('[data-message-id]')
  // Ends once a whole second has added no message: with 40 drawn and 80 counted a second later it
  // goes on, with 80 and 80 it stops.
  for (let drawn = 0; drawn < (await messages.count()); await sleep(1000)) drawn = await messages.count()
}

async function typeUntil(end: Promise<unknown>): Promise<number> {
  // Both the idle wait and the pause resolve to undefined, so the end is turned into `true` to
  // tell it from a pause. At least one key is pressed in any case.
  const ended = end.then(() => true)
  do await page.keyboard.press('x')
  while (!(await Promise.race([ended, sleep(KEY_PAUSE_MS)])))
  // Taking the times also empties the page's list, so that idle keys do not count among those
  // typed while streaming.
  return median(await page.evaluate(takeKeyTimes))
}

async function answerWith(text: string, options = { replacing: false }): Promise<void> {
  service.model([say(text)])
  await send(options)
  await orvo.settled(conversationId)
}

/** Replacing the newest turn keeps the task the same for every round. */
async function send({ replacing }: { replacing: boolean }): Promise<void> {
  const receipt = await orvo.mutate<SendReceipt>('threads.send', {
    conversationId,
    clientMessageId: randomUUID(),
    parts: [{ v: 1, type: 'text', text: 'And what comes next?' }],
    ...(replacing && { replaceFromTurnId: newestTurn }),
  })
  // Any other receipt leaves the last known turn in place.
  if (receipt.kind === 'started') newestTurn = receipt.turnId
}

/** As models write: prose and a list, and now and then code or a table. No two blocks are alike. */
function section(number: number): string {
  const prose = `Batch ${number} rests **overnight** at four degrees, which slows the yeast and lets the [acids](https://bread.example/${number}) build. Take it out an hour before baking, shape it gently and note the time in \`log.md\`.`
  const list = ['flour', 'water', 'salt']
    .map(part => `- Weigh the ${part} for batch ${number} twice`)
    .join('\n')
  const code = `\`\`\`ts\n// Batch ${number}\nexport function hydration(flour: number, water: number) {\n  return Math.round((water / flour) * 100) + '%'\n}\n\`\`\``
  const table = `| Batch | Flour | Water |\n|---|--:|--:|\n| ${number} | 1000 | 720 |\n| next | 1000 | 750 |`
  // The remainder by 4 picks the extra block: 200 gives code, 202 a table, and odd numbers
  // nothing.
  return [`## Batch ${number}`, prose, list, ...([[code], [], [table], []][number % 4] ?? [])].join('\n\n')
}

function longAnswer(): string {
  let text = ''
  // Numbering goes on from the last turn's, so no section repeats one already in the task. Words
  // are counted by white space, and the loop stops after the first section that reaches the total,
  // so the answer runs slightly over it.
  for (let number = TURNS, words = 0; words < DELTAS; number++) {
    text += `${section(number)}\n\n`
    words += section(number).split(/\s+/).length
  }
  // The text before it ends in a blank line, which makes the last word a block of its own.
  return text + LAST_WORD
}
