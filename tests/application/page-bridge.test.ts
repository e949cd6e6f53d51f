/*
 * Talks to the bridge from inside the real page and compares what comes back. The tests share one
 * application and one page; a listener set up before them collects the bridge's messages in a page
 * global, where answers waits for those of a given request id. Later tests send a real file
 * through the browser's drag events and try a path that was not dropped and a folder that was not
 * chosen.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { PageBridge } from '../../src/shared/ipc/page-bridge.ts'
import type { ProcedureType, ServerMessage } from '../../src/shared/ipc/procedure-messages.ts'
import { type Orvo, startOrvo } from '../harness/orvo.ts'
import { callProcedure } from '../harness/procedures.ts'

// What the functions below find in the page that runs them.
declare const api: PageBridge
declare const heard: ServerMessage[]
declare const addEventListener: (
  name: 'dragover' | 'drop',
  listener: (event: { preventDefault(): void; dataTransfer: { files: Iterable<File> } }) => void,
) => void

const task = '0197f2a0-0000-7000-8000-000000000000'

let orvo: Orvo
let page: Page
beforeAll(async () => {
  orvo = await startOrvo()
  page = orvo.page
  // Playwright runs this function in the page, so the list must hang on the page's own globalThis
  // for later calls to find it.
  await page.evaluate(() => {
    Object.assign(globalThis, { heard: [] })
    api.procedures.onMessage(message => heard.push(message))
  })
  // Vitest calls a function returned from beforeAll once the tests are done, which ends the
  // application.
  return orvo.end
})

/** Waits until the page has heard so many answers to a request. */
const answers = (id: number, count: number) =>
  page.evaluate(
    async ([id, count]) => {
      const mine = () => heard.filter(message => message.id === id)
      while (mine().length < count) await new Promise(resolve => setTimeout(resolve, 5))
      return mine()
    },
    [id, count] as const,
  )

test('the page calls procedures and hears what it has subscribed to', async () => {
  // The interface itself counts its requests from 1 up.
  const ask = (id: number, type: ProcedureType, path: string, input: unknown = null) =>
    page.evaluate(message => api.procedures.send(message), { kind: 'op', id, type, path, input } as const)

  await ask(-1, 'query', 'conversations.search', { json: {} })
  expect(await answers(-1, 2)).toEqual([
    { id: -1, kind: 'data', data: { json: [] } },
    { id: -1, kind: 'complete' },
  ])
  await ask(-2, 'mutation', 'savedTasks.remove', { json: {} })
  expect(await answers(-2, 1)).toMatchObject([{ kind: 'error', error: { data: { code: 'BAD_REQUEST' } } }])

  await ask(-3, 'subscription', 'settings.watch')
  // Both first messages must be in before the update is sent. Otherwise the change could already
  // be part of the first data, and the third message would not be certain.
  await answers(-3, 2)
  await ask(-4, 'mutation', 'settings.update', { json: { agent: { instructions: 'Be brief.' } } })
  expect(await answers(-3, 3)).toMatchObject([
    { kind: 'started' },
    { kind: 'data' },
    { kind: 'data', data: { json: { agent: { instructions: 'Be brief.' } } } },
  ])
})

test('the page copies text and hands dropped files over', async () => {
  const refused = await page.evaluate(async task => {
    // Errors become their message text, so the outcomes can travel back from the page as plain
    // values.
    const failure = (answer: Promise<unknown>) => answer.then(String, (error: Error) => error.message)
    // Made by script, it has no path on disk, unlike a file dropped from outside.
    const made = new File(['x'], 'made.txt')
    await api.clipboard.writeText('Grüße 👋')
    return {
      tooLong: await failure(api.clipboard.writeText('x'.repeat(4_000_001))),
      none: await api.attachments.importDroppedFiles(task, []),
      tooMany: await failure(api.attachments.importDroppedFiles(task, Array(33).fill(made))),
      pathless: await failure(api.attachments.importDroppedFiles(task, [made])),
    }
  }, task)
  expect(refused).toEqual({
    tooLong: 'Clipboard text is invalid.',
    none: [],
    tooMany: 'Add no more than 32 files at once.',
    pathless: 'That item could not be read from your Mac. Drag files from Finder and try again.',
  })

  // A real paste into a text field reads the clipboard back without going through the bridge.
  await page.evaluate("document.body.append(document.createElement('textarea'))")
  const field = page.locator('textarea')
  await field.press('ControlOrMeta+V')
  expect(await field.inputValue()).toBe('Grüße 👋')

  const file = join(orvo.root, 'dropped.txt')
  writeFileSync(file, 'x')
  // Left pending here, as the promise resolves on the drop that is sent further down.
  const imported = page.evaluate(
    () =>
      new Promise(resolve => {
        // Without preventDefault on dragover the browser does not accept a drop there.
        addEventListener('dragover', event => event.preventDefault())
        addEventListener('drop', event => {
          event.preventDefault()
          const files = [...event.dataTransfer.files]
          // Only a task can take files, so the refusal shows that the path has arrived.
          resolve(api.attachments.importDroppedFiles('no task', files).catch((error: Error) => error.message))
        })
      }),
  )
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [file], dragOperationsMask: 1 }
  // The order of a real drag: enter, then over, then the drop, at the same point.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 50, y: 50, data })
  }
  expect(await imported).toBe('conversationId: Invalid UUID')
})

test('a script that got into the interface reaches no file and no folder that the person did not choose', async () => {
  const secret = join(orvo.root, 'secret.txt')
  writeFileSync(secret, 'x')
  const attached = await page.evaluate(
    ([task, path]) => {
      // The array holds a File without a path, but its own map returns the wanted path. A reader
      // that relied on that map would get a path that no drop delivered.
      const files = Object.assign([new File(['x'], 'made.txt')], { map: () => [path] })
      return api.attachments.importDroppedFiles(task, files).catch((error: Error) => error.message)
    },
    [task, secret] as const,
  )
  expect(attached).toBe('Those files were not dropped here.')
  // The id is well formed here, so the refusal is about the folder: nobody picked orvo.root.
  const opened = callProcedure(page, 'mutation', 'conversations.create', { id: task, cwd: orvo.root })
  await expect(opened).rejects.toThrow('Choose the folder')
})
