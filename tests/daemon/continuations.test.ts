/*
 * Checks what the model is told when a request goes on after a failure, a stop, an undo or an
 * edited message. A test queues the model's answers with host.model, one per request, and runs a
 * turn; goOn then takes the record of that turn and resolves to the record of the next attempt.
 * The results are read from host.history(), which holds the messages of the latest request without
 * its answer, and from note.txt in the workspace. Queue order matters: a turn that takes one
 * answer more or less shifts all that follow it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { TurnRecord } from '../../src/shared/daemon/threads.ts'
import { uuidv7 } from '../../src/shared/identifiers.ts'
import type { MessagePart } from '../../src/shared/tasks/message-parts.ts'
import { call, fails, type ScriptedHostOptions, say, startScriptedHost } from '../harness/scripted-host.ts'

async function start(handlers: ScriptedHostOptions['handlers'] = {}) {
  const host = await startScriptedHost({ handlers })
  // Registered before the rest of the setup, so the host is ended even when a later line here
  // throws.
  onTestFinished(host.end)
  const file = join(host.workspace, 'note.txt')
  // The patch in edit() replaces the line "before", so the note has to hold it before a turn runs.
  writeFileSync(file, 'before\n')
  const threadId = await host.startThread({ dynamicTools: ['connector'] })
  return {
    host,
    threadId,
    text: () => readFileSync(file, 'utf8'),
    // Waits for the attempt to end, then returns its record. Pass the newest record when going on
    // several times, since an attempt that came to nothing gives up its place in the list of
    // turns.
    async goOn({ id }: TurnRecord): Promise<TurnRecord> {
      const request = { threadId, turnId: id, clientMessageId: uuidv7() }
      return host.ended((await host.client.request('turn/continue', request)).turn)
    },
    turns: async () =>
      (await host.client.request('thread/turns/list', { threadId })).turns.map(({ id }) => id),
  }
}

/**
 * Applies while the note reads "before". A script can use it a second time only if the first edit
 * was undone in between.
 */
const edit = () =>
  call('apply_patch', {
    patch: '*** Begin Patch\n*** Update File: note.txt\n@@\n-before\n+after\n*** End Patch',
  })
const mail = () =>
  call('connector', { action: 'invoke', connector_id: 'gmail', operation: 'send', input: { to: 'ada' } })
const down = [fails('Connection error.')]

test('a request goes on from what was done for it, however often the provider is down and whoever is killed', async () => {
  const { host, threadId, text, goOn, turns } = await start()
  // The first turn takes the two calls and then the first failure, as the results have to go back
  // to the model. The two continuations take one failure each.
  host.model([edit(), mail()], down, down, down)
  const first = await host.run(threadId, 'Tell Ada.')
  const second = await goOn(first)
  expect(second.status).toBe('failed')
  // From here on, what the first attempt did can come only from what outlived the process.
  await host.restart()
  const third = await goOn(second)
  // An attempt that got nowhere makes room for the next, so that the request is not shown once for each.
  expect(await turns()).toEqual([first.id, third.id])
  expect(text()).toBe('after\n')

  host.model([say('Done.')])
  await goOn(third)
  // The last message tells of both calls once, although three attempts failed before it. The dot
  // in the pattern does not match a line break, so the edit and the mail must stand on lines of
  // their own.
  expect(host.history()).toEqual([
    ['user', 'Tell Ada.'],
    ['assistant', 'apply_patch', 'connector'],
    ['user', 'tool_result', 'tool_result'],
    [
      'user',
      expect.stringMatching(/Do none of it a second time.*:\n- edited .*note\.txt\n- .*gmail.*ada/),
      'Tell Ada.',
    ],
  ])
})

test('a request that a stop cut short is not taken for a new one, and its files are sent once', async () => {
  const { host, threadId, goOn } = await start()
  const artifact = { id: uuidv7(), name: 'list.csv' }
  const file = { v: 1, type: 'artifact', artifact } as MessagePart
  // A function in a script is run when the host gets to it, so the stop falls in the middle of a
  // request.
  const stop = [() => host.stop(threadId)]
  // The first turn is stopped with nothing done. The second lists the folder and is stopped at its
  // next request, and the third gets the answer.
  host.model(stop, [call('list_dir', { path: '.' })], stop, [say('Done.')])
  const input: MessagePart[] = [{ v: 1, type: 'text', text: 'Sort this.' }, file]
  const bare = await host.run(threadId, '', { input })
  const stopped = await goOn(bare)
  // No notice stands before the text, because the attempt before this one had done nothing worth
  // telling.
  expect(host.history()?.[0]).toEqual(['user', 'Sort this.', 'ostrel_artifact'])
  await goOn(stopped)
  // The match is exact, so a second copy of the file would fail it. The file is still in the
  // history from the attempt before.
  expect(host.history()?.at(-1)).toEqual(['user', expect.stringContaining('the same request'), 'Sort this.'])
  const asked = (await host.items(threadId)).filter(item => item.type === 'userMessage')
  // The person's view keeps the whole input for both attempts that count; the bare one has made
  // room, hence two entries and not three.
  expect(asked.map(({ parts }) => parts)).toEqual([input, input])
})

test('the model hears of an edit that the person has undone, until it edits that file anew', async () => {
  const { host, threadId, text } = await start()
  // The first two turns take two answers each, an edit and a closing word, and the third takes
  // "Hello." The second edit applies because the undo has put "before" back.
  host.model([edit()], [say('Done.')], [edit()], [say('Again.')], [say('Hello.')])
  await host.run(threadId, 'Work.')
  const change = (await host.items(threadId)).find(item => item.type === 'fileChange')
  const { changeSetId = '' } = change ?? {}
  await host.client.request('fileChange/undo', { threadId, changeSetId })
  expect(text()).toBe('before\n')
  await host.run(threadId, 'Do it after all.')
  const heard = expect.stringMatching(/The person has undone .*\n- .*note\.txt/)
  // Looked for anywhere in the history, since the second edit and its result come after this
  // message.
  expect(host.history()).toContainEqual(['user', heard, 'Do it after all.'])
  await host.run(threadId, 'Hi.')
  expect(host.history()?.at(-1)).toEqual(['user', 'Hi.'])
})

test('the model hears once, and at its next step, of each edit that is undone while it works', async () => {
  const { host, threadId, text } = await start({
    // Runs while the turn waits for the connector, after the edit of the same step. It takes the
    // latest change, because the second step makes a change of its own.
    async 'item/tool/call'() {
      const change = (await host.items(threadId)).findLast(item => item.type === 'fileChange')
      await host.client.request('fileChange/undo', { threadId, changeSetId: change?.changeSetId ?? '' })
      return { success: true, contentItems: [] }
    },
  })
  host.model([edit(), mail()], [edit(), mail()], [call('list_dir', { path: '.' })], [say('Done.')])
  await host.run(threadId, 'Work.')
  expect(text()).toBe('before\n')
  // The nine entries are the request, then call, result and notice for each of the two edits, then
  // the folder call and its result. The notices thus stand at 3 and 6, and none follows the last
  // step, in which nothing was undone.
  const steps = host.history()?.map(step => /has undone .*note\.txt/s.test(String(step)))
  expect(steps).toEqual([false, false, false, true, false, false, true, false, false])
})

test('an edit that was stopped before anybody allowed it is not told as one that may have happened', async () => {
  const { host, threadId, goOn } = await start({
    'item/fileChange/requestApproval': () => {
      // The stop is not awaited and the promise never settles, so the turn can end by the stop
      // alone, with the approval still open.
      void host.stop(threadId)
      return new Promise(() => {})
    },
  })
  host.model([edit()], [say('Done.')])
  await goOn(await host.run(threadId, 'Work.'))
  // The lookahead, with the s flag, rules out the word "edited" on any line after the notice.
  expect(host.history()?.at(-1)).toContainEqual(expect.stringMatching(/the same request(?!.*edited)/s))
})

test('a request that goes on brings its files along again once the provider has summarized them away', async () => {
  const { host, threadId, goOn } = await start()
  const artifact = { id: uuidv7(), name: 'list.csv' }
  const input = [{ v: 1, type: 'artifact', artifact } as MessagePart]
  const summary = { type: 'compaction', content: 'There is a list.' }
  // The summary comes in the same answer as a tool call, so the turn asks again and fails there.
  // The message with the file now lies behind the summary, which is why the next attempt has to
  // carry the file itself.
  host.model([summary, call('list_dir', { path: '.' })], down, [say('Done.')])
  await goOn(await host.run(threadId, '', { input }))
  expect(host.history()?.at(-1)).toContain('ostrel_artifact')
})

test('an edited message takes back all that was done for it, and the first attempt to reach the model hears of the rest', async () => {
  const { host, threadId, text, goOn, turns } = await start()
  // The greeting takes one answer, "Work." the edit and the failure, its continuation the shell
  // command and "Done.", and the edited message the last failure.
  host.model([say('Hello.')], [edit()], down, [call('shell_command', { cmd: 'true' })], [say('Done.')], down)
  const greeting = await host.run(threadId, 'Hi.')
  const continued = await goOn(await host.run(threadId, 'Work.'))
  expect(text()).toBe('after\n')
  // Names the continuation, yet the edit made by the attempt before it is taken back too, and both
  // turns leave the list.
  const edited = await host.run(threadId, 'Work well.', { replaceFromTurnId: continued.id })
  expect(text()).toBe('before\n')
  expect(await turns()).toEqual([greeting.id, edited.id])

  // The edited message failed before any model read it, so the notice about the shell command is
  // still due.
  host.model([say('I see.')])
  await goOn(edited)
  expect(host.history()).toEqual([
    ['user', 'Hi.'],
    ['assistant', 'Hello.'],
    ['user', expect.stringContaining('Shell commands from that attempt already ran'), 'Work well.'],
  ])
})

test('an edited message finds all that came before it, also when the provider has summarized that since', async () => {
  const { host, threadId, goOn } = await start()
  const summary = { type: 'compaction', content: 'So far.' }
  // The summary arrives inside the turn that is replaced later. Taking that turn back must
  // therefore bring back the full messages from before it, the folder call and its result
  // included.
  host.model(
    [call('list_dir', { path: '.' })],
    [say('Hello.')],
    [summary, say('Half of it.')],
    [say('Done.')],
  )
  await host.run(threadId, 'Hi.')
  const { id } = await goOn(await host.run(threadId, 'Work.'))
  host.model([say('I see.')])
  await host.run(threadId, 'Work well.', { replaceFromTurnId: id })
  expect(host.history()).toEqual([
    ['user', 'Hi.'],
    ['assistant', 'list_dir'],
    ['user', 'tool_result'],
    ['assistant', 'Hello.'],
    ['user', 'Work well.'],
  ])
})
