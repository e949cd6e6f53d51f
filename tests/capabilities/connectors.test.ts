/*
 * Plays one long conversation in which the agent uses a connected Slack, and checks what is run,
 * asked, recorded and hidden. The provider gives prepared replies in their order, so the number
 * and order of the calls must fit that list. The model's steps are laid down before each message,
 * and posts wait on cards that the test denies, holds, allows or leaves open. The parts build on
 * one another: later expectations count the results and requests of the earlier ones. At the end
 * the files are searched for the token.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { raw, startProvider } from '../../src/main/connectors/cloud/provider.fixture.ts'
import { CONNECTOR_ORIGINS } from '../../src/shared/brand.ts'
import type { ThreadItem } from '../../src/shared/daemon/thread-items.ts'
import type { ApprovalResponse, PresentedApproval } from '../../src/shared/tasks/approvals.ts'
import { HELD_EFFECT_RESULT } from '../../src/shared/tasks/held-effects.ts'
import { standInWorld } from '../harness/outside-world.ts'
import { goTo } from '../harness/page/interface.ts'
import { firstValue } from '../harness/procedures.ts'
import { call, say } from '../harness/provider/model-script.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'

const slack = (operation: string, input: object) =>
  call('connector', { action: 'invoke', connector_id: 'slack', operation, input })
const post = (text: string) => slack('messages.send', { channel: 'C1', text })

test('the agent reads a connected service at once, posts only what the person allows, and never sees a token', async () => {
  // The first read takes two replies: a 401, then the messages for the repeated request. Their
  // text contains the token itself, so that its removal can be seen in the result. After them come
  // the channels, one successful post and one that fails.
  const provider = await startProvider(
    raw(401, '{}'),
    { ok: true, messages: [{ ts: '1.0', text: 'Lunch? You sent slack-access-2' }] },
    { ok: true, channels: [{ id: 'C1', name: 'general' }] },
    { ok: true, ts: '2.0' },
    { ok: false, error: 'is_archived' },
  )
  const { home, env, opened } = standInWorld({ [CONNECTOR_ORIGINS.slack]: provider.origin })
  const orvo = await startReadyOrvo({ home, env })
  onTestFinished(orvo.end)
  const { service } = orvo
  await orvo.mutate('connectors.beginCloudConnect', { provider: 'slack' })
  await expect.poll(opened).toEqual(['https://connect.nango.dev/?for=slack'])
  // Consent is given only after the page for it was opened, which shows that the connecting has
  // begun.
  service.consent('slack', 'Acme')

  async function answerCard(text: string, decision: ApprovalResponse['decision']): Promise<void> {
    await expect
      .poll(async () => {
        // Fetched anew at each try, because the card may not be there yet. "no card" does not fit
        // the expected answer, so the poll goes on.
        const cards = await firstValue<PresentedApproval[]>(orvo.page, 'approvals.pending')
        const card = cards.find(({ action }) => JSON.stringify(action).includes(text))
        if (!card) return 'no card'
        expect(card).toMatchObject({ policyReason: 'Write through slack: messages.send', grantOffer: null })
        // A card takes no "yes" in its first half second.
        return orvo.mutate('approvals.respond', {
          requestId: card.requestId,
          fingerprint: card.fingerprint,
          decision,
        })
      })
      .toMatchObject({ accepted: true })
  }

  const list = call('connector', { action: 'list' })
  const read = slack('messages.list', { channel: 'C1' })
  // Nobody is asked about what cannot be posted.
  const misshapen = slack('messages.send', { text: 'Where to?' })
  // Each list is one turn of the model. List and read are called together; the two posts come one
  // by one, so that there is one card to answer at a time.
  service.model([list, read], [misshapen], [post('Never')], [post('Later')], [say('I am waiting.')])
  const task = await orvo.createTask({ cwd: orvo.workspace })
  await orvo.send(task.id, 'Answer the team.')
  await answerCard('Never', 'deny')
  await answerCard('Later', 'hold')
  await orvo.settled(task.id)
  // Reading has reached the provider by now, but neither the denied nor the held post may have
  // done so.
  expect(provider.seen.filter(({ line }) => line.startsWith('POST'))).toEqual([])

  await goTo(orvo.page, `/conversation/${task.id}`)
  await orvo.page.getByRole('button', { name: /^Worked for .* steps$/ }).click()
  await orvo.page.getByText('Not run', { exact: true }).waitFor()
  await orvo.page.getByText('Waiting for you — nothing ran.').waitFor()

  // The held post is not replayed: the agent asks for it again, and that one time it needs no card, though the card
  // would by now name the channel.
  service.model([slack('channels.list', {})], [post('Later')], [post('Now')], [say('Done.')])
  await answerCard('Later', 'allow_once')
  await orvo.page.getByText('general (C1)', { exact: true }).waitFor()
  await answerCard('Now', 'allow_once')
  await orvo.settled(task.id)

  // The last request repeats the whole conversation, so it holds the results of both turns.
  const blocks = service.asked.at(-1)?.messages.flatMap(({ content }) => content) ?? []
  const results = blocks
    .filter(({ type }) => type === 'tool_result')
    .map(({ content }) => JSON.stringify(content))
  // Only the operations of what is connected are listed.
  expect(results[0]).not.toContain('messages.read')
  // Eight calls give eight results in the order in which they were made, and an additional or
  // missing one fails the comparison as well. The held post has two: the notice that it is held,
  // and "2.0" once it was sent.
  expect(results).toEqual(
    [
      'Takes channel, text, threadTs?.',
      'Lunch? You sent [redacted]',
      'This operation takes channel, text',
      'The connector write was not approved, so nothing changed.',
      HELD_EFFECT_RESULT,
      'general',
      '2.0',
      'SLACK_REQUEST_FAILED: Slack request failed: is_archived.',
    ].map(text => expect.stringContaining(text)),
  )
  // The first three requests are the refused read, its repetition and the list of channels. What
  // follows must be the two allowed posts and nothing else, with the token that belongs to the
  // repeated read.
  expect(provider.seen.slice(3)).toMatchObject(
    ['Later', 'Now'].map(text => ({
      line: 'POST /api/chat.postMessage',
      headers: { authorization: 'Bearer slack-access-2' },
      body: JSON.stringify({ channel: 'C1', text }),
    })),
  )

  const db = new Database(join(orvo.root, 'app.sqlite'), { readonly: true })
  const audited = db.prepare(
    "SELECT subject, decision, payload ->> 'outcome' FROM audit_log WHERE kind = 'connector_call'",
  )
  // Only calls that went out are recorded here. The misshapen, the denied and the held post have
  // no row, while the one that Slack turned down is there as failed.
  expect(audited.raw().all()).toEqual([
    ['slack:messages.list', 'auto', 'ok'],
    ['slack:channels.list', 'auto', 'ok'],
    ['slack:messages.send', 'allow_once', 'ok'],
    ['slack:messages.send', 'allow_once', 'failed'],
  ])
  db.close()

  // Two posts in one turn, but only one card is shown at a time.
  service.model([post('Early'), post('Next')], [say('I wait.')])
  await orvo.send(task.id, 'Tell them again.')
  await expect.poll(() => firstValue(orvo.page, 'approvals.pending')).toHaveLength(1)
  // A new message instead of an answer to the card. The agent has to learn that its post was not
  // refused, and then read the message.
  await orvo.send(task.id, 'By the way, it is at noon.')
  await orvo.settled(task.id)
  expect(JSON.stringify(service.asked.at(-1)?.messages.slice(-2))).toMatch(/It was not refused.*at noon/)

  service.model([post('Stopped')])
  await orvo.send(task.id, 'And once more.')
  await expect.poll(() => firstValue(orvo.page, 'approvals.pending')).toHaveLength(1)
  // Interrupting with an open card must settle the call as denied, not leave it waiting.
  await orvo.mutate('threads.interrupt', { conversationId: task.id })
  await orvo.settled(task.id)
  const { items } = await orvo.query<{ items: ThreadItem[] }>('threads.items', { threadId: task.threadId })
  expect(items.findLast(({ type }) => type === 'dynamicToolCall')).toMatchObject({ decision: 'denied' })

  // Orvo has to end first, so that what it writes while closing is searched too.
  await orvo.quit()
  const files = readdirSync(orvo.root, { recursive: true, withFileTypes: true }).filter(entry =>
    entry.isFile(),
  )
  // Latin-1 turns each byte into one character, so binary files such as the database can be
  // searched like text.
  const stored = files.map(file => readFileSync(join(file.parentPath, file.name), 'latin1'))
  // Proves that the search finds what is stored; otherwise a missing token would say nothing.
  expect(stored.some(text => text.includes('Lunch?'))).toBe(true)
  for (const text of [...stored, orvo.printed(), JSON.stringify(service.asked)]) {
    // Without the number at its end, the text also finds tokens other than the second.
    expect(text.includes('slack-access-')).toBe(false)
  }
})
