import { expect, test } from 'vitest'
import { startBrowser, TASK } from '../../browser/browser.fixture.ts'
import { type BrowserToolOptions, browserTool } from './browser-tool.ts'

test('only an answer that is too long begins by saying that its end is cut off', async () => {
  const { service, open } = await startBrowser({ '/': 'x'.repeat(50_000) })
  await open('/')
  const tool = browserTool({ browser: service } as BrowserToolOptions)
  const call = { threadId: TASK, turnId: 'turn', callId: 'call', conversationId: 'task' }
  const read = async (max_chars: number) =>
    (await tool({ ...call, args: { action: 'read', max_chars } })).contentItems[0]
  expect(await read(40_000)).toMatchObject({ text: expect.stringMatching(/^{.*"truncated":true}$/) })
  expect(await read(50_000)).toMatchObject({ text: expect.stringMatching(/^This answer .* cut off. {.*x…$/) })
})
