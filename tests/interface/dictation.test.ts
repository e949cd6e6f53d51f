/*
 * Checks voice input from the microphone to the message, with the browser's fake audio device and
 * a local transcription service. One Orvo and one page serve all tests, and a wrapper around
 * `getUserMedia` lets them see the microphone tracks and delay or refuse access. Tests push what
 * will be heard into `heard`, and the service takes one entry per recording. That queue is not
 * emptied between tests, so a test has to push as many entries as it has recordings transcribed.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { TRANSCRIPTION_ORIGIN } from '../../src/shared/brand.ts'
import { browserWithFlag, standInWorld } from '../harness/outside-world.ts'
import { goTo, routeOf, untilReady } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { button, messageField, openNewTask, transcript, userMessages } from '../harness/page/task-screen.ts'
import { pause, say } from '../harness/provider/model-script.ts'
import { type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

const home = tempFolder(afterAll)
const WEBM_SIGNATURE = Buffer.from('1a45dfa3', 'hex')
/** What the stand-in transcription service hears next in a recording. */
const heard: (() => string | Promise<string>)[] = []
const transcriber = createServer(async (request, response) => {
  // Only a request that contains the signature counts as a recording; others get an empty text and
  // leave the queue alone.
  const isRecording = (await buffer(request)).includes(WEBM_SIGNATURE)
  try {
    // An entry may return a promise, which lets a test hold a transcription back. With an empty
    // queue the text is undefined and the answer becomes `{}`.
    response.end(JSON.stringify({ text: isRecording ? await heard.shift()?.() : '' }))
  } catch {
    // An entry that rejects ends here: the connection breaks without an answer, as in a network
    // failure.
    response.destroy()
  }
})
let orvo: ReadyOrvo
let page: Page

beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await once(transcriber.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(transcriber.address() as AddressInfo).port}`
  const { env } = standInWorld({ [TRANSCRIPTION_ORIGIN]: origin }, home)
  const ORVO_BROWSER = browserWithFlag(home, '--use-fake-device-for-media-stream')
  orvo = await startReadyOrvo({ home, env: { ...env, ORVO_BROWSER } })
  page = orvo.page
  await untilReady(page)
  // Awaits `permission`, if a test has set one, before asking for the real stream, and keeps its
  // tracks for inspection. The wrapper lives in the page, so a reload would remove it for the
  // tests that follow.
  await page.evaluate(`{
    const real = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    globalThis.tracks = []
    navigator.mediaDevices.getUserMedia = async wish => {
      await globalThis.permission?.()
      const stream = await real(wish)
      tracks.push(...stream.getTracks())
      return stream
    }
  }`)
})
afterAll(async () => {
  await orvo.end()
  transcriber.close()
  // `close` only stops new connections; those still open are cut here so that they cannot delay
  // the end.
  transcriber.closeAllConnections()
})
beforeEach(async () => {
  // Set before each test because the last one clears the key.
  await orvo.mutate('audio.setApiKey', { apiKey: `sk-${'x'.repeat(24)}` })
  await openNewTask(orvo)
  await page.evaluate('tracks.length = 0; globalThis.permission = undefined')
  await messageField(page).fill('Bake')
})

const fieldText = () => messageField(page).inputValue()
const microphones = () => page.evaluate<string[]>('tracks.map(track => track.readyState)')

/**
 * The pattern leaves out 0:00, so the recording has run for at least a second, 0:01 or later,
 * before a test goes on.
 */
async function speak(): Promise<void> {
  await page.keyboard.press('Control+Space')
  await page.getByText(/^0:(?!00)\d\d$/).waitFor()
}

test('what is said is added to the text for review, or sent with it at once', async () => {
  heard.push(
    () => 'rye',
    () => 'and spelt',
  )
  await speak()
  // Opens the emoji on a Mac.
  await page.keyboard.press('Control+Meta+Space')
  expect(await flawsOf(page)).toEqual([])
  // A single live track shows that the combination with Meta neither ended the recording nor began
  // a second one.
  expect(await microphones()).toEqual(['live'])
  await page.keyboard.press('Control+Space')
  await expect.poll(fieldText).toBe('Bake rye')

  orvo.service.model([say('Both it is.')])
  await speak()
  await button(page, 'Transcribe and send').click()
  await transcript(page).getByText('Both it is.').waitFor()
  expect([await userMessages(page), await fieldText()]).toEqual([['Bake rye and spelt'], ''])
  expect(await microphones()).toEqual(['ended', 'ended'])
})

test('what was submitted reaches its own task when the person has gone on to another', async () => {
  const { id } = await openNewTask(orvo)
  // The pauses hold the first transcription, the model's answer and the second transcription, so
  // each can be made to arrive after the person has moved on.
  const [transcript1, answer, transcript2] = [pause(), pause(), pause()]
  heard.push(
    () => transcript1.here().then(() => 'rye'),
    () => transcript2.here().then(() => 'and spelt'),
  )
  orvo.service.model([answer.here, say('Rye it is.')])
  await messageField(page).fill('Bake')
  await speak()
  await button(page, 'Transcribe and send').click()
  await openNewTask(orvo)
  await messageField(page).fill('Brew')
  // Focus is parked on a button so that the check below can tell whether the late transcript pulls
  // it into the message field.
  await button(page, 'Search tasks').focus()
  transcript1.release()
  // Resolves when the model script gets to its pause, which proves that the dictated message was
  // sent although its task is not on screen.
  await answer.reached
  expect([await userMessages(page), await fieldText()]).toEqual([[], 'Brew'])
  await button(page, 'Search tasks').and(page.locator(':focus')).waitFor()

  await goTo(page, `/conversation/${id}`)
  answer.release()
  await transcript(page).getByText('Rye it is.').waitFor()
  expect([await userMessages(page), await fieldText()]).toEqual([['Bake rye'], ''])
  await speak()
  await button(page, 'Transcribe for review').click()
  await goTo(page, '/')
  await transcript(page).waitFor({ state: 'detached' })
  await goTo(page, `/conversation/${id}`)
  // The field is changed while the transcript is pending. 'and spelt' has to join the text found
  // on arrival, not the text there when recording began.
  await messageField(page).fill('Only wheat')
  transcript2.release()
  await expect.poll(fieldText).toBe('Only wheat and spelt')
})

test('a task that was dictated on the home screen starts without taking the person away from another', async () => {
  const [words, answer] = [pause(), pause()]
  heard.push(() => words.here().then(() => 'the flour'))
  orvo.service.model([answer.here, say('It weighs 3 kg.')])
  await goTo(page, '/')
  await messageField(page).fill('Weigh')
  await speak()
  await button(page, 'Transcribe and send').click()
  await button(page, 'New task').click()
  await expect.poll(fieldText).toBe('')
  await messageField(page).fill('Weigh it twice')
  words.release()
  await answer.reached
  // The dictated task has started by now, yet the person is still on the home screen with the new
  // draft untouched.
  expect([routeOf(page), await fieldText()]).toEqual(['/', 'Weigh it twice'])
  await page.getByText('Weigh the flour').click()
  answer.release()
  await transcript(page).getByText('It weighs 3 kg.').waitFor()
  expect(await userMessages(page)).toEqual(['Weigh the flour'])
})

test('a recording that reaches five minutes ends by itself, for review', async () => {
  heard.push(() => 'rye')
  // The page's store of answers also forgets them after five minutes.
  await page.evaluate(`{
    const real = setTimeout
    globalThis.afterFiveMinutes = []
    globalThis.setTimeout = (run, ms) => (ms === 300000 && afterFiveMinutes.push(run), real(run, ms))
  }`)
  // Recording starts after `setTimeout` was wrapped, or its limit of 300000 ms would be missed.
  // The wrapper still sets the real timer and returns its handle, so clearing a timer works as
  // before.
  await speak()
  await page.evaluate('for (const run of afterFiveMinutes) run()')
  await expect.poll(fieldText).toBe('Bake rye')
})

test('a cancelled transcription never reaches the field', async () => {
  const late = pause()
  heard.push(
    () => late.here().then(() => 'too late'),
    () => 'rye',
  )
  await speak()
  await button(page, 'Transcribe for review').click()
  // The queue going from 2 entries to 1 shows that the service has taken the first recording, so
  // Escape cancels a request that is under way.
  await expect.poll(() => heard.length).toBe(1)
  await page.keyboard.press('Escape')
  await speak()
  // The late answer is let go while the second recording runs, when it could still be mistaken for
  // the current one.
  late.release()
  await button(page, 'Transcribe for review').click()
  await expect.poll(fieldText).toBe('Bake rye')
})

test('the microphone is let go when access comes after a cancel, and when the screen is left', async () => {
  // `void` matters here: when an evaluated string yields a function, Playwright calls it, which
  // would ask for permission too early.
  await page.evaluate(
    'void (globalThis.permission = () => new Promise(resolve => { globalThis.grant = resolve }))',
  )
  await button(page, 'Start voice input').click()
  await page.getByText('Starting…').waitFor()
  await button(page, 'Cancel voice input').click()
  // Grants the access that was awaited when the person cancelled. The stream still opens, so its
  // track has to be ended afterwards.
  await page.evaluate('permission = undefined; grant()')
  await expect.poll(microphones).toEqual(['ended'])

  await speak()
  expect(await microphones()).toEqual(['ended', 'live'])
  await goTo(page, '/')
  await expect.poll(microphones).toEqual(['ended', 'ended'])
})

test('a recording whose transcription failed is kept, and can be sent again', async () => {
  heard.push(
    () => Promise.reject(new Error('The connection broke.')),
    () => 'rye',
  )
  orvo.service.model([say('Rye it is.')])
  await speak()
  await button(page, 'Transcribe and send').click()
  await page.getByRole('alert').getByText('could not reach OpenAI').waitFor()
  await messageField(page).and(page.locator(':focus')).waitFor()
  // Nothing is spoken again: the kept recording takes the second entry, and the message is sent
  // without another click, as first asked.
  await button(page, 'Try again').click()
  await transcript(page).getByText('Rye it is.').waitFor()
  expect(await userMessages(page)).toEqual(['Bake rye'])
})

test('without a key or a microphone the composer says so and keeps its text', async () => {
  const alert = () => page.getByRole('alert').textContent()
  await orvo.mutate('audio.clearApiKey')
  await button(page, 'Start voice input').click()
  await expect.poll(alert).toBe('Voice input needs an OpenAI API key. Add one in Settings.')
  // No track at all: without a key the microphone is not even opened.
  expect(await microphones()).toEqual([])
  // The key is put back so that the next attempt gets as far as the microphone.
  await orvo.mutate('audio.setApiKey', { apiKey: `sk-${'x'.repeat(24)}` })

  await page.evaluate(
    `void (globalThis.permission = () => Promise.reject(new DOMException('', 'NotFoundError')))`,
  )
  await button(page, 'Start voice input').click()
  await expect.poll(alert).toBe('No microphone was found on this Mac.')
  expect(await fieldText()).toBe('Bake')
})
