/*
 * Tests the whole way from the daemon to the provider, with only the provider played. A model
 * request leaves the host through its handler, passes the ModelProxy and the AnthropicClient, and
 * reaches a local account service; the proxy reports back over host.client and books the cost in a
 * UsageLedger. Tests queue answers with service.model, run turns on the host, and read what was
 * sent from service.asked. The service can also refuse a request by itself, without using up an
 * answer.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildWorkerBody } from '../../src/agentd/model/request-body.ts'
import { AnthropicClient } from '../../src/main/agent/model/anthropic-client.ts'
import { ModelProxy } from '../../src/main/agent/model/model-proxy.ts'
import { UsageLedger } from '../../src/main/agent/model/usage-ledger.ts'
import type { FailureKind } from '../../src/shared/daemon/turn-failure.ts'
import { WORKER_ROUTES } from '../../src/shared/model-routes.ts'
import { type Answer, breaksOff, fails, startAccountService } from '../harness/provider/account-service.ts'
import { searchResult, streamStep } from '../harness/provider/model-script.ts'
import { promptCache } from '../harness/provider/prompt-cache.ts'
import { call, say, search, startScriptedHost, think } from '../harness/scripted-host.ts'

/** The daemon, and the way from it to a provider that we play. */
async function start() {
  const service = await startAccountService()
  onTestFinished(service.end)
  let apiKey = service.session()
  // getCredential reads the variable at the time of the call, so the new session holds from the
  // next lookup on, with the same client and the same thread.
  const changeAccount = () => {
    apiKey = service.session()
  }
  const credentials = { getCredential: async () => ({ apiKey, baseUrl: service.origin }) }
  const usage = new UsageLedger()
  // Host and proxy need each other. The handler names proxy before it is declared, which works
  // because it is read only when a request arrives; a model request before the end of this setup
  // would throw.
  const host = await startScriptedHost({
    handlers: { 'model/request': request => proxy.handleModelRequest(request) },
  })
  onTestFinished(host.end)
  // Without retries a failing answer reaches the turn at once and takes one place in the queue.
  // With them, the client could swallow the failure and use up the answer meant for the next turn.
  const client = new AnthropicClient({ credentials, maxRetries: 0 })
  const proxy = new ModelProxy({ client, usage, notifier: host.client })
  return { service, host, proxy, usage, changeAccount, threadId: await host.startThread() }
}

test('a whole turn runs on the provider’s stream, and what it cost is known', async () => {
  const { service, host, usage, threadId } = await start()
  writeFileSync(join(host.workspace, 'note.txt'), 'before\n')
  const patch = '*** Begin Patch\n*** Update File: note.txt\n@@\n-before\n+after\n*** End Patch'
  // Each tool call leads to one more request, so this turn makes three, the number that the ledger
  // must show for it.
  service.model(
    [think('I look first.'), call('read_file', { path: 'note.txt' })],
    [call('apply_patch', { patch })],
    [say('The note says after.')],
  )
  const turn = await host.run(threadId, 'Change the note.')
  expect(turn).toMatchObject({ status: 'completed' })
  expect(readFileSync(join(host.workspace, 'note.txt'), 'utf8')).toBe('after\n')
  expect(await host.items(threadId)).toContainEqual(
    expect.objectContaining({ type: 'agentMessage', phase: 'final', text: 'The note says after.' }),
  )
  expect(usage.turnSpend(turn.id)).toMatchObject({ requests: 3, usage: { inputTokens: 300 } })
})

test('a step pays only for what is new since the one before it', async () => {
  const { service, host, threadId } = await start()
  const path = 'long.txt'
  // 14 characters a line make 14,000 for the file, so sending old results at full price again
  // would weigh heavily.
  writeFileSync(join(host.workspace, path), 'A line of it.\n'.repeat(1000))
  const reads = () => Array.from({ length: 5 }, () => call('read_file', { path }))
  // Six requests in all: one for the greeting, three with five reads each and one to close the
  // second turn, and one for the thanks.
  service.model([say('Hello.')], ...Array.from({ length: 3 }, reads), [say('Done.')], [say('Bye.')])
  for (const text of ['Hi.', 'Read it.', 'Thanks.']) await host.run(threadId, text)
  // promptCache() is called once, so the same function goes over all the requests in the order
  // they were sent.
  const uses = service.asked.map(promptCache())
  expect(uses).toHaveLength(6)
  // Each request must read exactly what the one before it read and wrote together. If one read 200
  // and wrote 50, the next has to read 250; a smaller number means that an earlier part of the
  // prompt has changed or was missed.
  expect(uses.slice(1).map(({ read }) => read)).toEqual(
    uses.slice(0, -1).map(({ read, written }) => read + written),
  )
})

const source = { title: null, url: 'https://example.com/rye', encrypted_index: 'sealed' }
const quote = {
  ...say('It is rye.'),
  citations: [{ type: 'web_search_result_location', cited_text: 'Rye.', ...source }],
}

test('a question after a cited answer does not pay once more for what that found', async () => {
  const { service, host, threadId } = await start()
  // The address alone has 50,000 characters, and forty cited blocks stand between this result and
  // the next question. The cache has to reach back over all of them.
  const found = searchResult('s1', `https://example.com/${'x'.repeat(50_000)}`)
  service.model([search('s1', 'rye'), found, ...Array(40).fill(quote)], [say('Yes.')])
  for (const text of ['Which?', 'Sure?']) await host.run(threadId, text)
  const [, second] = service.asked.map(promptCache())
  expect(second?.read).toBeGreaterThan(10_000)
})

test('what another account has searched for costs one turn, and later searches stay', async () => {
  const { service, host, threadId, changeAccount } = await start()
  const answer = (id: string) => [
    think('Hm.'),
    search(id, 'rye'),
    searchResult(id, 'https://example.com/rye'),
    quote,
  ]
  // Three answers for four turns: the service itself turns down the second, because the history
  // then holds a search made under the other session.
  service.model(answer('s1'), answer('s2'), [say('Yes.')])
  await host.run(threadId, 'Which grain?')
  changeAccount()
  expect(await host.run(threadId, 'Sure?')).toMatchObject({ failure: { kind: 'foreign_search' } })
  for (const text of ['Look again.', 'Sure?'])
    expect(await host.run(threadId, text)).toMatchObject({ status: 'completed' })
  const answers = service.asked.at(-1)?.messages.filter(({ role }) => role === 'assistant')
  // The first answer is down to its plain text, without the thought, the search and its result.
  // The second, made under the present account, goes back whole.
  expect(answers).toMatchObject([{ content: [say('It is rye.')] }, { content: answer('s2') }])
  // toMatchObject lets extra properties pass, so that the citations are gone needs a check of its
  // own.
  expect(answers?.[0]?.content[0]).not.toHaveProperty('citations')
})

test.each<[string, Answer, FailureKind]>([
  ['a rate limit', fails(429, 'No.'), 'rate_limit'],
  ['overload', fails(529, 'Overloaded'), 'provider_failed'],
  ['a spent allowance', fails(402, 'Spent.'), 'allowance_spent'],
  ['a cut connection', breaksOff([say('One two three')], 3), 'connection_lost'],
])('%s ends the turn, and the next one runs', async (_, answer, kind) => {
  const { service, host, threadId } = await start()
  // The good answer waits right behind the failure. Were the failed request repeated unnoticed,
  // the first turn would take it and complete.
  service.model(answer, [say('Here I am.')])
  expect(await host.run(threadId, 'Hello.')).toMatchObject({ status: 'failed', failure: { kind } })
  expect(await host.run(threadId, 'Hello?')).toMatchObject({ status: 'completed' })
})

/** One block of every kind, and one that nobody knows. Its citation is as the provider writes it, not as it reads it. */
const everything = () => {
  const path = 'note.txt'
  // Characters 0 to 4 are the whole of the cited "Rye."
  const citation = { type: 'char_location', cited_text: 'Rye.', document_index: 0, document_title: null }
  return [
    think('Well.'),
    { type: 'redacted_thinking', data: 'sealed' },
    search('s1', 'rye'),
    searchResult('s1', 'https://example.com/rye'),
    { type: 'mystery', content: 'Hm.' },
    {
      ...say('It is rye.'),
      citations: [{ ...citation, start_char_index: 0, end_char_index: 4, file_id: null }],
    },
    call('read_file', { path }),
  ]
}

test('an answer that breaks off anywhere loses nothing that the person wrote, and a strange one nothing at all', async () => {
  const { service, host, threadId } = await start()
  // The answer is streamed once just to count its events, so the loop below keeps up when a block
  // is added to it.
  let events = 0
  for await (const _ of streamStep(everything())) events++
  const asked: string[] = []
  // With 10 events, this breaks off at 1 to 8. All rounds share one thread, so whatever a broken
  // answer leaves behind is sent again with each later request, and a bad remainder would make the
  // next turn fail.
  for (let at = 1; at < events - 1; at++) {
    service.model(breaksOff(everything(), at), [say('Yes.')])
    expect(await host.run(threadId, `Begin ${at}.`)).toMatchObject({ status: 'failed' })
    expect(await host.run(threadId, `Again ${at}.`)).toMatchObject({ status: 'completed' })
    asked.push(`Begin ${at}.`, `Again ${at}.`)
  }
  // The answer ends in a tool call, so "Work." takes two answers and "And?" the third.
  service.model(everything(), [say('Done.')], [say('Yes.')])
  expect(await host.run(threadId, 'Work.')).toMatchObject({ status: 'completed' })
  expect(await host.run(threadId, 'And?')).toMatchObject({ status: 'completed' })
  // Blocks without text give undefined, which does no harm: arrayContaining ignores extra entries
  // and order, and asks only that none of the expected texts is missing.
  const said = service.asked.at(-1)?.messages.flatMap(({ content }) => content.map(({ text }) => text))
  expect(said).toEqual(expect.arrayContaining([...asked, 'Work.', 'It is rye.', 'Done.', 'And?']))
})

test('the guardian’s request is one that its model takes', async () => {
  const { service, proxy, usage, threadId } = await start()
  service.model([say('{}')])
  const content = [{ type: 'text', text: 'May it?' }]
  // Built with the guardian's own route and handed straight to the proxy, without a turn of the
  // daemon. The turn id is made up and serves to find the spending again.
  const body = buildWorkerBody({
    ...WORKER_ROUTES.guardian,
    system: 'You judge.',
    messages: [{ role: 'user', content }],
  })
  await proxy.handleModelRequest({ threadId, turnId: 'turn', body })
  // Polled, because the cost need not be booked yet when the call above returns. A count of one
  // shows that the request went through.
  await expect.poll(() => usage.turnSpend('turn').requests).toBe(1)
})
