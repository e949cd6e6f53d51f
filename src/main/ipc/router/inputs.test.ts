/*
 * Checks the input schemas of the procedures at their edges, by sending each one inputs that must
 * pass and inputs that must not. The rows call the real router, so a guard, a schema and a fixture
 * service all have their say; outcome then sorts refusals by the schema from failures of the
 * service. Most values sit right at a limit or one step beyond it, so moving a limit breaks the
 * row that names it.
 */
import { expect, test } from 'vitest'
import { errorOf, openRouter } from './app-router.fixture.ts'

const id = '0197f2a0-0000-7000-8000-000000000000'
/**
 * Makes strings of an exact length: a search query of 500 passes and one of 501 does not.
 */
const text = (length: number) => 'x'.repeat(length)
/**
 * Makes a message of so many parts: 20 pass, while none at all and 21 are refused. The entries are
 * one shared object, which is fine as long as nothing changes it.
 */
const parts = (count: number) => Array(count).fill({ v: 1, type: 'text', text: 'x' })
/**
 * Either limit may be null but neither may be left out. The spend cap runs from 1,000,000 to
 * 1,000,000,000 and the time from 60,000 ms, a minute, to 86,400,000 ms, a day; 999,999 and 59,999
 * fall just short.
 */
const mission = (spendCapMicroUsd: number | null, activeTimeLimitMs: number | null) => ({
  id,
  mission: { spendCapMicroUsd, activeTimeLimitMs },
})
/**
 * Passes as it stands, with the expiry at its upper limit of one day. The refused rows change one
 * field each, so only that field can be the cause.
 */
const signIn = { requestId: 'r', pollSecret: 's', expiresInSeconds: 86_400 }
/**
 * Sits at two limits: four characters is the shortest audio, 300,000 ms the longest duration. Its
 * variants break the rules one at a time, with a millisecond more, three padding signs, a blank
 * inside, or too many characters.
 */
const recording = { audioBase64: 'AAA=', mimeType: 'audio/webm', durationMs: 300_000 }
/**
 * The fingerprint must be exactly 64 lower-case hex digits. Capitals are refused, and so is a line
 * break at the end, because $ without the m flag matches only at the very end in JavaScript.
 */
const answer = { requestId: id, fingerprint: 'a'.repeat(64), decision: 'deny' }
/**
 * Wraps an action for browser.act. The refused ones show that an action takes no foreign fields,
 * such as a url on back, and that a target is named by ref or by selector, not by both.
 */
const act = (action: object) => ({ threadId: id, action })

/** Each with inputs that pass, then inputs that do not; what the defaults answer is no matter here. */
test.each<[path: string, accepted: unknown[], refused: unknown[]]>([
  ['conversations.list', [{}, { projectId: null, limit: 200 }], [undefined, { limit: 0 }, { limit: 201 }]],
  ['conversations.search', [{}, { query: text(500) }], [{ query: text(501) }, { state: 'deleted' }]],
  [
    'conversations.create',
    [{ id }, mission(null, null), mission(1_000_000, 60_000), mission(1_000_000_000, 86_400_000)],
    [{}, { id: 'any' }, { id, tier: 'custom' }, mission(999_999, null), mission(0, null)],
  ],
  ['conversations.create', [], [mission(null, 59_999), mission(null, 86_400_001), { id, mission: {} }]],
  [
    'conversations.rename',
    [{ conversationId: id, title: ` ${text(200)} ` }],
    [{ conversationId: id, title: '  ' }],
  ],
  [
    'threads.send',
    [{ conversationId: id, clientMessageId: id, parts: parts(20) }],
    [0, 21].map(count => ({ conversationId: id, clientMessageId: id, parts: parts(count) })),
  ],
  ['threads.updateSettings', [{ threadId: id }], [{ threadId: id, effort: 'max' }]],
  [
    'approvals.respond',
    [answer],
    [
      { ...answer, fingerprint: 'A'.repeat(64) },
      { ...answer, fingerprint: `${'a'.repeat(64)}\n` },
      { ...answer, confirmationToken: '' },
    ],
  ],
  ['artifacts.list', [{}], [undefined, { limit: 1 }]],
  [
    'browser.act',
    [
      act({ kind: 'press', key: 'Enter', modifiers: ['meta'] }),
      act({ kind: 'click', target: { ref: 'r1' } }),
    ],
    [
      act({ kind: 'wait', condition: { kind: 'duration', ms: 1 } }),
      act({ kind: 'back', url: 'x' }),
      act({ kind: 'click', target: { ref: 'r1', selector: 'a' } }),
      act({ kind: 'open', url: text(4097) }),
    ],
  ],
  ['browser.find', [{ threadId: id, query: ' ' }], [{ threadId: id, query: '' }]],
  [
    'browser.setBounds',
    [{ threadId: id, x: -1, y: 0, width: 9000, height: 1 }],
    [{ threadId: id, x: 0, y: 0, width: 0, height: 1 }],
  ],
  ['memories.search', [{ query: '' }], [{ query: 'x', limit: 1 }, { query: text(201) }]],
  ['auth.byoKey.set', [{ apiKey: text(20) }], [{ apiKey: text(19) }, { apiKey: text(201) }]],
  ['auth.requestCode', [{ email: 'ada@example.org' }], [{ email: 'ada' }]],
  ['auth.verifyCode', [{ email: 'ada@example.org', code: '123456' }], [{ email: 'a@b.org', code: '12345' }]],
  ['account.requestSignIn', [{ email: ' ada@example.org ' }], [{ email: `${text(243)}@example.org` }]],
  [
    'account.pollSignIn',
    [signIn],
    [
      { ...signIn, expiresInSeconds: 86_401 },
      { ...signIn, requestId: '' },
    ],
  ],
  [
    'connectors.setGitHubToken',
    [{ token: text(20) }],
    [{ token: ` ${text(19)}` }, { token: text(20), a: 1 }],
  ],
  ['connectors.beginCloudConnect', [{ provider: 'slack' }], [{ provider: 'elsewhere' }]],
  [
    'audio.transcribe',
    [recording],
    [
      { ...recording, durationMs: 300_001 },
      { ...recording, audioBase64: 'A===' },
      { ...recording, audioBase64: 'AA A' },
      { ...recording, audioBase64: 'A'.repeat(27_962_033) },
    ],
  ],
  ['settings.appearance.set', [undefined, 5, { radiance: 'high' }], []],
  ['settings.update', [{}, { agent: { sandbox: false } }], [undefined, { agent: { sandbox: 'no' } }]],
  [
    'usage.window',
    [{ from: 0, to: 1 }],
    [
      { from: 1, to: 1 },
      { from: -1, to: 1 },
    ],
  ],
  [
    'savedTasks.update',
    [{ savedTaskId: 'any', scheduleHour: null }],
    [{ savedTaskId: 'any', scheduleHour: 24 }],
  ],
])('%s takes what it should and nothing else', async (path, accepted, refused) => {
  const { call } = openRouter()
  // The code alone would not do: browser.act also answers BAD_REQUEST when its service fails. So
  // "taken" means that the schema let the input through, even if the call failed afterwards.
  const outcome = async (input: unknown) => {
    const error = await errorOf(call(path, input))
    // A refusal of the input has the list of what is wrong behind it; a service's has not.
    return Array.isArray((error?.cause as { issues?: unknown })?.issues) ? error?.code : 'taken'
  }
  // The expected list is as long as the inputs, so a row may leave one side empty, as the second
  // one for conversations.create does.
  expect(await Promise.all(accepted.map(outcome))).toEqual(accepted.map(() => 'taken'))
  expect(await Promise.all(refused.map(outcome))).toEqual(refused.map(() => 'BAD_REQUEST'))
})
