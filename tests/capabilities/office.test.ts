/*
 * Takes a deck from the model's tool call through the office programs to a rendered preview, and
 * checks what happens when a photo is damaged, a program is missing or a converter hangs. Some
 * tests drive the whole application with its page, others just the runtime. Where programs are
 * replaced, a test first waits until the converter has started and then ends its surroundings.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  CANNOT_REPLACE_PROGRAMS,
  hangingConverter,
  onlyPrograms,
  working,
} from '../../src/main/documents/office/programs.fixture.ts'
import { setWindowSize, untilReady } from '../harness/page/interface.ts'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { button, openNewTask, transcript, write } from '../harness/page/task-screen.ts'
import { isRunning } from '../harness/processes.ts'
import { call, pause, say } from '../harness/provider/model-script.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'
import { startRuntime } from '../harness/runtime.ts'

const createDeck = () =>
  call('create_presentation', {
    slides: [
      { title: 'Bakery review', subtitle: 'Third quarter' },
      { title: 'Rye carries the quarter', bullets: ['Up 14% on last year', 'Flour is cheaper'] },
    ],
  })

test.runIf(process.platform === 'linux')(
  'a deck goes to the model as a PDF and to the panel as slides',
  async () => {
    const orvo = await startReadyOrvo()
    onTestFinished(orvo.end)
    const { page, service } = orvo
    const errors = collectPageErrors(page)
    await untilReady(page)
    await setWindowSize(page, 1200, 800)
    await openNewTask(orvo)
    service.model([createDeck()], [say('Done.')])
    await write(page, 'Make a deck')
    await transcript(page).getByText('Done.', { exact: true }).waitFor()
    expect(JSON.stringify(service.seen)).toContain('"media_type":"application/pdf"')

    await page.getByRole('img', { name: 'Rendered page 2 of Bakery review.pptx' }).waitFor()
    await button(page, 'Go to slide 2').waitFor()
    expect(await flawsOf(page, { fixedNames: ['Open '] })).toEqual([])
    expect(errors).toEqual([])
  },
)

test.runIf(process.platform === 'linux')('a deck reaches the model although a photo is damaged', async () => {
  const { services, service, createTask, workspace } = await startRuntime()
  const task = await createTask()
  // The pause holds the first reply back until release. In between, the photo is sent into the
  // running turn, so that it meets the deck there.
  const held = pause()
  service.model([held.here, createDeck()], [say('Here is your deck.')])
  await task.send('Make a deck')
  await held.reached
  const photo = join(workspace, 'photo.png')
  // The PNG signature is intact but no picture follows, so a look at the first bytes alone takes
  // the file for a good one. With latin1, \x89 becomes one byte, where utf8 would write two.
  writeFileSync(photo, Buffer.from('\x89PNG\r\n\x1a\ndamaged', 'latin1'))
  const files = await services.artifacts.importDroppedFiles({ conversationId: task.id, paths: [photo] })
  await task.send('With this', { parts: files.map(artifact => ({ v: 1, type: 'artifact', artifact })) })
  held.release()
  await expect
    .poll(task.summary)
    .toMatchObject({ lastError: expect.stringContaining('could not read a file') })

  await task.send('Go on without it')
  await task.idle()
  // The last request tells of the photo in words and still carries the deck's preview, so the deck
  // was not lost with the failed turn.
  const read = JSON.stringify(service.asked.at(-1)?.messages)
  // The name's quotes are escaped when JSON is put into JSON, so the pattern takes any run of
  // backslashes and quotes.
  expect(read).toMatch(/refused a request with the file [\\"]+photo\.png/)
  expect(read).toContain('"title":"Bakery review.pptx rendered preview"')
})

test.skipIf(CANNOT_REPLACE_PROGRAMS)('the missing programs are named', async () => {
  onlyPrograms({ pdftoppm: 'echo 1.0' })
  const { services } = await startRuntime()
  expect(await services.system.documentEngine()).toEqual({ available: false, missing: ['LibreOffice'] })
})

test.skipIf(CANNOT_REPLACE_PROGRAMS).each(['Stop', 'quitting'])(
  '%s ends a converter that hangs',
  async how => {
    const converter = hangingConverter()
    const { runtime, services, service, paths, createTask } = await startRuntime()
    const task = await createTask()
    service.model([createDeck()])
    await task.send('Make a deck')
    // Without this wait the turn could be ended before there is a converter, and the test would
    // prove nothing.
    await expect.poll(converter.started).toBe(true)
    await (how === 'Stop' ? services.threads.interrupt({ conversationId: task.id }) : runtime.stop())
    // The conversion's folder has to go as well. It is polled for, since cleaning up may outlast
    // the call above.
    await expect
      .poll(() => readdirSync(paths.runtimeDir).filter(name => name.startsWith('orvo-office-')))
      .toEqual([])
  },
)

test.skipIf(CANNOT_REPLACE_PROGRAMS)(
  'a converter that ignores signals ends when the application is killed',
  async () => {
    // The shell ignores SIGTERM, and exec hands both that and its pid on to sleep, so $$ stays the
    // converter's pid. $PPID is the process that started it. The move at the end lets the file
    // appear with its content complete, never half written.
    const folder = onlyPrograms({
      soffice: working(`trap '' TERM; echo $PPID $$ > "$0.tmp"; mv "$0.tmp" "$0.pids"; exec sleep 600`),
      pdftoppm: working(''),
    })
    // The system folders stay in PATH because the script itself needs mv and sleep.
    vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
    const orvo = await startReadyOrvo()
    onTestFinished(orvo.end)
    await openNewTask(orvo)
    orvo.service.model([createDeck()])
    await write(orvo.page, 'Make a deck')
    const pids = join(folder, 'soffice.pids')
    await expect.poll(() => existsSync(pids)).toBe(true)
    // The text "812 954\n" gives 812 and 954, as Number ignores the line break.
    const [application, converter] = readFileSync(pids, 'utf8').split(' ').map(Number) as [number, number]

    // The guard is started in the same synchronous step as the converter, so it stands once Orvo answers again.
    await orvo.query('system.runtimeHealth')
    // SIGKILL cannot be caught, so the application does no cleaning up here and the converter's
    // end has to come from outside it.
    process.kill(application, 'SIGKILL')
    await expect.poll(() => isRunning(converter)).toBe(false)
  },
)
