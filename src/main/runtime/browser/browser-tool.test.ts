/*
 * Calls the browser tool on the fixture's browser to see which tab each action reaches, and checks
 * how a wait with two conditions is read. `act` parses the JSON text of the first content item, so
 * the tests compare plain objects.
 */
import { expect, test } from 'vitest'
import { startBrowser, TASK } from '../../browser/browser.fixture.ts'
import { browserAction } from './browser-arguments.ts'
import { type BrowserToolOptions, browserTool } from './browser-tool.ts'

test('an action is for the tab that it names, and for no other in its place', async () => {
  const { service, site } = await startBrowser()
  // The cast leaves out the gate, the artifacts and the threads, so this tool can only do actions
  // that need none of them.
  const tool = browserTool({ browser: service } as BrowserToolOptions)
  const call = { threadId: TASK, turnId: 'turn', callId: 'call', conversationId: 'task' }
  const act = async (args: Record<string, unknown>) => {
    const [answer] = (await tool({ ...call, args })).contentItems
    return JSON.parse(answer && 'text' in answer ? answer.text : '')
  }
  const first = await act({ action: 'open', url: `${site}/first` })
  // With `new_tab`, the tool does not look for the named tab, so the made-up id does no harm.
  await act({ action: 'open', url: `${site}/second`, new_tab: true, tab_id: 'new' })
  expect(await act({ action: 'read', tab_id: first.activeTabId })).toMatchObject({ text: '/first' })
  // The switch to the missing tab fails before anything is opened, so the first tab, made active
  // by the read above, is still active and still shows its page.
  await expect(act({ action: 'open', url: site, tab_id: 'gone' })).rejects.toThrow('tab was not found')
  expect(await act({ action: 'read' })).toMatchObject({ text: '/first' })
})

test('a wait for a text that also says how long waits for the text', () => {
  expect(browserAction({ action: 'wait', wait_text: 'Order confirmed', wait_ms: 2000 })).toEqual({
    kind: 'wait',
    condition: { kind: 'text', text: 'Order confirmed' },
    timeoutMs: 2000,
  })
})
