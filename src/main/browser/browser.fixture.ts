/*
 * Runs a `BrowserService` on real engines against a local web site, with only the approval and the
 * host replaced by mocks. `startBrowser` returns the service with helpers that act as the agent or
 * the person; both connect the task and then perform the action. Receipts gather in one array,
 * which a test reads after its actions.
 */
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { vi } from 'vitest'
// biome-ignore lint/style/noRestrictedImports: these tests drive real engines
import type { EnginePage } from '../../platform/chromium/pages/page.ts'
// biome-ignore lint/style/noRestrictedImports: these tests drive real engines
import type { EngineView } from '../../platform/chromium/views/view.ts'
// biome-ignore lint/style/noRestrictedImports: these tests drive real engines
import { serveWeb, startWeb } from '../../platform/chromium/web.fixture.ts'
import type { BrowserAction, BrowserActionResult, BrowserActor } from '../../shared/browser.ts'
import { WindowRegistry } from '../windows/index.ts'
import type { AuthorizeMutation } from './actions/approve-mutation.ts'
import type { BrowserReceipt } from './actions/perform.ts'
import { BrowserService } from './browser-service.ts'
import { browserPartitionForTask } from './policy.ts'

export const TASK = 'task'

/**
 * The condition tests `A['kind']` as a whole, so it does not distribute: an action typed as a
 * union of "read" and "open" gets the results without a kind.
 */
type ResultOf<A extends BrowserAction> = A['kind'] extends 'read' | 'snapshot' | 'screenshot'
  ? Extract<BrowserActionResult, { kind: A['kind'] }>
  : Exclude<BrowserActionResult, { kind: string }>

/** A browser service on real engines, and a site that serves these paths. Every other path is a page with its name. */
export async function startBrowser(routes: Record<string, string | RequestListener> = {}) {
  const web = startWeb()
  const site = await serveWeb((request, response) => {
    // The key is the whole request target with its query, so a route for "/a" does not answer
    // "/a?x=1".
    const route = routes[request.url ?? ''] ?? `<title>${request.url}</title>${request.url}`
    // Set before the route runs, so a listener can still replace it.
    response.setHeader('content-type', 'text/html; charset=utf-8')
    if (typeof route === 'string') response.end(route)
    else route(request, response)
  })
  const receipts: BrowserReceipt[] = []
  // Grants each mutation unless a test gives the mock another answer.
  const authorize = vi.fn<AuthorizeMutation>(async () => true)
  const host = { attach: vi.fn(), attachBehind: vi.fn(), detach: vi.fn() }
  const views = new WindowRegistry()
  const service = new BrowserService({
    profiles: web.profiles,
    windowRegistry: views,
    host,
    authorizeMutation: authorize,
    onReceipt: receipt => receipts.push(receipt),
    isBusy: () => false,
    hasOpenCards: () => false,
  })
  const as =
    (actor: BrowserActor) =>
    async <A extends BrowserAction>(action: A, taskId = TASK) => {
      await service.connect(taskId)
      return (await service.perform(taskId, actor, action)) as ResultOf<A>
    }
  const agent = as('agent')
  return {
    service,
    site,
    receipts,
    authorize,
    host,
    views,
    dialogs: web.desktop.dialogs,
    agent,
    person: as('human'),
    folder: join(web.root, 'Partitions', browserPartitionForTask(TASK).replace('persist:', '')),
    open: (path: string, taskId = TASK) => agent({ kind: 'open', url: site + path }, taskId),
    read: async (taskId = TASK) => (await agent({ kind: 'read' }, taskId)).text,
    /** Clicks as the person does in the pane, and not through an action. */
    async touch(selector: string) {
      // With several pages in the registry, the click goes to the last one.
      const page = views.all.at(-1)?.page as EnginePage | undefined
      const view = page?.owner as EngineView
      // Three pixels in from the corner lands inside the element: a box at (10, 20) is clicked at
      // (13, 23). The selector stands in single quotes, so it must contain none itself.
      const place = (await view.page.run(
        `const { x, y } = document.querySelector('${selector}').getBoundingClientRect(); ({ x: x + 3, y: y + 3 })`,
      )) as { x: number; y: number }
      for (const action of ['down', 'up'] as const) {
        // `buttons` tells which are held after the event: the primary one on "down", none on "up".
        const buttons = action === 'down' ? 1 : 0
        view.input({ type: 'mouse', action, ...place, button: 0, buttons, clickCount: 1, modifiers: [] })
      }
    },
    /** Takes a snapshot, and returns the target for an element's name. */
    async refs() {
      const { elements } = await agent({ kind: 'snapshot' })
      // An unknown name yields a reference that `ElementReferenceStore` never issues, so resolving
      // it throws a stale element error. Among equal names the first wins.
      return (name: string) => ({ ref: elements.find(element => element.name === name)?.ref ?? `no ${name}` })
    },
  }
}

export const redirectTo =
  (location: string): RequestListener =>
  (_, response) =>
    response.writeHead(302, { location }).end()

export const failure = (code: string) => ({ code })
