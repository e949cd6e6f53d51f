/*
 * Follows the browser that an agent uses for a task, from the first page it opens until its
 * profile is deleted. A small shop with a password stands for the web, and the model plays steps
 * laid down beforehand. Control goes back and forth between agent and person, and the browser's
 * state, the shop's orders and the requests to the model show who could do what. Relaunches on the
 * same home show what is kept, and a killed application shows that no engine stays behind.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { engineOf, serveWeb } from '../../src/platform/chromium/web.fixture.ts'
import type { BrowserState } from '../../src/shared/browser.ts'
import type { PresentedApproval } from '../../src/shared/tasks/approvals.ts'
import { goTo, untilReady } from '../harness/page/interface.ts'
import { firstValue } from '../harness/procedures.ts'
import { isRunning } from '../harness/processes.ts'
import { call, type Step, say } from '../harness/provider/model-script.ts'
import { type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/**
 * The field covers the top 100 pixels of the page over its full width, so that a click at a fixed
 * point finds it without a selector.
 */
const SIGN_IN = `<title>Sign in</title><form method=post>
  <input name=password type=password style="position: fixed; inset: 0; width: 100%; height: 100px"></form>`

/** A shop that wants a password, and tells what was ordered. */
async function startShop() {
  const orders: string[] = []
  const url = await serveWeb(async (request, response) => {
    response.setHeader('content-type', 'text/html')
    // A form is sent with its spaces as plus signs, so "open sesame" arrives as "open+sesame". A
    // plain request has an empty body and goes on to the check of the cookie.
    if ((await text(request)) === 'password=open+sesame') {
      // With 303 the browser asks for the front page by GET. Max-Age makes the cookie a lasting
      // one; without it the sign-in would be gone with the engine and could not survive a
      // relaunch.
      response.writeHead(303, { 'set-cookie': 'user=ada; Max-Age=1000', location: '/' }).end()
    } else if (request.headers.cookie !== 'user=ada') response.end(SIGN_IN)
    else {
      // Reached only with the cookie, so an order counts only when somebody is signed in.
      if (request.url?.startsWith('/order')) orders.push(request.url)
      response.end(
        '<title>Shop</title><form action=/order><button name=item value=tea>Order tea</button></form>',
      )
    }
  })
  return { url, orders }
}

/** What the model was last told by a tool. */
function lastResult({ service }: ReadyOrvo): string {
  // The last request holds the conversation so far, so the latest tool result is the last such
  // block in it. Before any request the list is empty.
  const blocks = service.asked.at(-1)?.messages.flatMap(({ content }) => content) ?? []
  const content = blocks.findLast(({ type }) => type === 'tool_result')?.content
  // A result is either a plain text or a list of blocks, of which the first one's text is taken.
  return typeof content === 'string' ? content : String((content as { text: string }[])[0]?.text)
}

/** A tool call whose input the model takes from the last result. */
function callAfterReading(orvo: ReadyOrvo, tool: string, inputFor: (result: string) => object): Step {
  // The object is handed to the call while still empty. When the model gets to this step, the
  // function fills that same object from the result that has arrived by then. A copy made earlier
  // would stay empty.
  const input = {}
  return [() => Object.assign(input, inputFor(lastResult(orvo))), call(tool, input)]
}

/**
 * Works only right after a snapshot, whose result is JSON with the elements of the page.
 */
const clickFirst = (orvo: ReadyOrvo) =>
  callAfterReading(orvo, 'browser', result => ({ action: 'click', ref: JSON.parse(result).elements[0].ref }))

async function nextCard({ page }: ReadyOrvo): Promise<PresentedApproval> {
  // Waits for exactly one card, so a second one that was not expected makes the test fail instead
  // of being answered by mistake.
  const cards = () => firstValue<PresentedApproval[]>(page, 'approvals.pending')
  await expect.poll(cards).toHaveLength(1)
  return (await cards())[0] as PresentedApproval
}

test('the person signs in for the agent, approves its click, and the sign-in lasts until the task is deleted', async () => {
  const shop = await startShop()
  const home = tempFolder()
  let orvo = await startReadyOrvo({ home })
  // Ends whichever Orvo the variable holds at the time, so the one started later is ended too.
  onTestFinished(() => orvo.end())
  const { page } = orvo
  const { id, threadId } = await orvo.createTask()
  // Reads the variable at each call and therefore also works after the relaunch, unlike "page",
  // which belongs to the first Orvo.
  const state = () => orvo.query<BrowserState>('browser.state', { threadId })
  const turn = async (...steps: Step[]) => {
    // The steps have to be laid down before the message is sent, since the model may be asked at
    // once.
    orvo.service.model(...steps, [say('Done.')])
    await orvo.send(id, 'Order tea.')
  }
  const open = [call('browser', { action: 'open', url: shop.url })]
  const snapshot = () => [call('browser', { action: 'snapshot' })]

  // The agent opens the shop, gives the browser to the person and still tries a snapshot, which
  // has to be turned down.
  await turn(
    open,
    callAfterReading(orvo, 'request_browser_takeover', result => ({
      reason: 'login',
      tab_id: JSON.parse(result).activeTabId,
    })),
    snapshot(),
  )
  await orvo.settled(id)
  expect(lastResult(orvo)).toContain('The browser is with the person')

  await untilReady(page)
  await goTo(page, `/conversation/${id}`)
  await page.getByText('Orvo is waiting for you to finish here').waitFor()
  // 50 pixels from the top is within the 100 pixels of the password field. The line end typed
  // after the password sends the form.
  await page.locator('html > div').click({ position: { x: 50, y: 50 } })
  await page.keyboard.type('open sesame\n')
  await page.getByRole('tab', { name: 'Shop' }).waitFor()
  // Set before the button is pressed, as handing back lets the agent go on without a new message.
  orvo.service.model(snapshot(), clickFirst(orvo), [say('Done.')])
  await page.getByRole('button', { name: 'Hand back to Orvo' }).click()
  await expect.poll(state).toMatchObject({ control: 'agent' })

  await nextCard(orvo)
  // The person takes over while the click still waits for approval. The click must then fail and
  // leave no order, even though nobody refused it.
  await page.getByRole('button', { name: 'Take over' }).click()
  await orvo.settled(id)
  expect([lastResult(orvo), shop.orders]).toEqual([expect.stringMatching(/^CONTROL_CHANGED: /), []])
  await page.getByRole('button', { name: 'Let Orvo drive' }).click()
  await expect.poll(state).toMatchObject({ control: 'agent' })

  await turn(snapshot(), clickFirst(orvo), [call('browser', { action: 'screenshot' })])
  const card = await nextCard(orvo)
  expect(card.action).toMatchObject({ origin: { text: shop.url } })
  // Tried again until it is accepted, because a card takes no consent in its first moments.
  await expect
    .poll(() => orvo.mutate('approvals.respond', { ...card, decision: 'allow_once' }))
    .toMatchObject({ accepted: true })
  await orvo.settled(id)
  expect(shop.orders).toEqual(['/order?item=tea'])
  expect(JSON.stringify(orvo.service.asked.at(-1))).toContain('"media_type":"image/png"')
  // The password was typed into a page the agent works with, yet it may appear neither in a
  // request to the model nor in what Orvo printed.
  expect(JSON.stringify(orvo.service.asked) + orvo.printed()).not.toContain('sesame')

  // Asked while Orvo still runs. A partition "persist:x" has its profile in the folder "x".
  const profile = join(orvo.root, 'Partitions', (await state()).partition.replace('persist:', ''))
  const engine = engineOf(profile)
  await orvo.end()
  expect(isRunning(engine)).toBe(false)
  const db = new Database(join(orvo.root, 'app.sqlite'), { readonly: true })
  const audited = db.prepare("SELECT kind, subject FROM audit_log WHERE kind IN ('navigation', 'takeover')")
  expect(audited.raw().all()).toEqual([
    ['navigation', shop.url],
    ['takeover', 'login'],
  ])
  db.close()

  orvo = await startReadyOrvo({ home })
  // The browser itself is not open after the relaunch. That the shop appears below without a
  // sign-in comes from the cookie kept in the profile.
  expect(await state()).toBe(null)
  await orvo.mutate('browser.act', { threadId, action: { kind: 'open', url: shop.url } })
  expect((await state()).tabs).toMatchObject([{ title: 'Shop' }])
  await orvo.mutate('conversations.delete', { conversationId: id })
  // A late request for a deleted task must not create its browser again, and with it the profile.
  await expect(orvo.mutate('browser.grant', { threadId })).rejects.toThrow('no longer exists')
  expect(existsSync(profile)).toBe(false)
})

test('a browser that waits for the person is at its page again after a relaunch', async () => {
  const shop = await startShop()
  const home = tempFolder()
  let orvo = await startReadyOrvo({ home })
  onTestFinished(() => orvo.end())
  const { id, threadId } = await orvo.createTask()
  // The page asked for is "/order", not the front page, so that coming back to the right address
  // can be told from merely opening the shop.
  orvo.service.model(
    [call('browser', { action: 'open', url: `${shop.url}/order` })],
    callAfterReading(orvo, 'request_browser_takeover', result => ({
      reason: 'login',
      tab_id: JSON.parse(result).activeTabId,
    })),
    [say('Please sign in.')],
  )
  await orvo.send(id, 'Order tea.')
  await orvo.settled(id)
  await orvo.end()

  orvo = await startReadyOrvo({ home })
  const state = () => orvo.query<BrowserState>('browser.state', { threadId })
  await expect
    .poll(state)
    .toMatchObject({ control: 'takeover', tabs: [{ title: 'Sign in', url: `${shop.url}/order` }] })
})

test('a task’s browser does not outlive an application that is killed', async () => {
  const orvo = await startReadyOrvo({ fixture: 'reply' })
  onTestFinished(orvo.end)
  const { threadId } = await orvo.createTask()
  const { partition } = await orvo.mutate<BrowserState>('browser.grant', { threadId })
  const engine = engineOf(join(orvo.root, 'Partitions', partition.replace('persist:', '')))
  // SIGKILL leaves the application no chance to clean up, so the engine has to end without being
  // told to.
  process.kill(orvo.pid, 'SIGKILL')
  await expect.poll(() => isRunning(engine)).toBe(false)
})
