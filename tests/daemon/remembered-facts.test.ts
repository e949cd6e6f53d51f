/*
 * Tells from the model's history which facts it still reads after each request, by looking for
 * three marker phrases. `start` gives a test its own host and thread, and `ask` runs one turn
 * there and returns the phrases in the order of the history. The expectations of a test build on
 * one another, since its turns share that thread.
 */
import { expect, onTestFinished, test } from 'vitest'
import { call, fails, type Step, say, startScriptedHost } from '../harness/scripted-host.ts'

const summary = { type: 'compaction', content: 'So far.' }
const look = call('list_dir', { path: '.' })
const done = [say('Done.')]

/** Starts a thread that runs each request with the facts of its time, and returns what the model then reads of them. */
async function start() {
  const host = await startScriptedHost()
  onTestFinished(host.end)
  const threadId = await host.startThread()
  let latest = ''
  // `match` has no global flag, so one text yields at most one phrase; a fact told twice counts
  // twice only when it stands in two texts.
  const read = () =>
    host
      .history()
      ?.flat()
      .flatMap(text => text.match(/No nuts|No milk|no remembered facts/) ?? [])
  return {
    host,
    async ask(memories: string, steps: Step[] = [done], { edits = false } = {}) {
      host.model(...steps)
      const more = { additionalContext: { memories }, ...(edits && { replaceFromTurnId: latest }) }
      // The next request with `edits` replaces this turn. Before the first request the id is
      // empty, so `edits` needs an earlier `ask`.
      latest = (await host.run(threadId, 'Cook.', more)).id
      return read()
    },
  }
}

test('what the model still reads of the remembered facts is not repeated, and what it has lost is', async () => {
  const { host, ask } = await start()
  expect(await ask('No nuts')).toEqual(['No nuts'])
  expect(await ask('No nuts')).toEqual(['No nuts'])
  expect(await ask('No milk')).toEqual(['No nuts', 'No milk'])
  expect(await ask('No nuts')).toEqual(['No nuts', 'No milk', 'No nuts'])
  // The history is that of the last request, so a summary in its answer changes nothing yet. The
  // next call shows the loss: three phrases become one.
  expect(await ask('No nuts', [[summary, say('Done.')]])).toEqual(['No nuts', 'No milk', 'No nuts'])
  expect(await ask('No nuts')).toEqual(['No nuts'])
  expect(await ask('No nuts', [[summary, look], done])).toEqual(['No nuts'])
  await host.restart()
  expect(await ask('No nuts')).toEqual(['No nuts'])
})

test('facts that came with a request go with it when it is declined or edited', async () => {
  const { ask } = await start()
  expect(await ask('No nuts', [[fails('refusal:bio')]])).toEqual(['No nuts'])
  expect(await ask('No nuts')).toEqual(['No nuts'])
  expect(await ask('No milk', [done], { edits: true })).toEqual(['No milk'])
})

test('that there are no facts is told once, and only where there were some', async () => {
  const { ask } = await start()
  const none = 'no remembered facts'
  expect(await ask('')).toEqual([])
  expect(await ask('', [[summary, say('Done.')]])).toEqual([])
  expect(await ask('No nuts')).toEqual(['No nuts'])
  await ask('No nuts', [[summary, say('Done.')]])
  // The summary may hold them.
  expect(await ask('No nuts')).toEqual(['No nuts'])
  expect(await ask('', [done], { edits: true })).toEqual([none])
  expect(await ask('')).toEqual([none])
  expect(await ask('No nuts')).toEqual([none, 'No nuts'])
})
