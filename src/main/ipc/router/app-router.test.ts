/*
 * Calls the router through the fixture's call helper, replaces single service methods with spies
 * or stubs, and checks what arrives at the service and what returns to the caller. Each test opens
 * a router of its own, so that stubs and recorded events do not leak from one test to the next.
 * Failures are read through errorOf, which hands back the error instead of throwing it.
 */
import { TRPCError } from '@trpc/server'
import { expect, test, vi } from 'vitest'
import type { AccountStatus } from '../../../shared/accounts.ts'
import { AudioTranscriptionError } from '../audio-failure.ts'
import { errorOf, openRouter } from './app-router.fixture.ts'

/**
 * A well-formed UUID with version digit 7. It stands for conversation, thread, message and turn
 * alike, so these tests cannot notice two ids that were swapped.
 */
const id = '0197f2a0-0000-7000-8000-000000000000'

// The first call leaves out most fields and adds a stray one: the service must get the defaults
// filled in and the stray key dropped. The later calls follow the folder, which goes through
// chosenWorkspace before create is reached.
test('a new task comes whole to its service, and holds only what was chosen', async () => {
  const { call, services } = openRouter()
  const create = vi.spyOn(services.conversations, 'create')
  await call('conversations.create', { id, webEnabled: false, stray: 1 })
  // toEqual passes over keys whose value is undefined, so an optional field that was not sent may
  // be missing or undefined here.
  expect(create.mock.calls).toEqual([
    [{ id, projectId: null, title: '', cwd: null, webEnabled: false, parentConversationId: null }],
  ])

  // The stub puts /real in front, so /home/ada must arrive as /real/home/ada. Had the router
  // passed on the raw input, the prefix would be missing.
  services.system.chosenWorkspace = async path => `/real${path}`
  await call('conversations.create', { id, cwd: '/home/ada' })
  // Were the path resolved a second time, it could lead elsewhere than what was found to be chosen.
  expect(create.mock.lastCall).toMatchObject([{ cwd: '/real/home/ada' }])

  services.system.chosenWorkspace = () => Promise.reject(new Error('Choose it again.'))
  expect(await errorOf(call('conversations.create', { id, cwd: '/home/ada' }))).not.toBeNull()
  // Both counted calls are the successes above. A third would mean that a refused folder still led
  // to a new task.
  expect(create).toHaveBeenCalledTimes(2)
})

// Both paths end in the same service method, send. The origin inside the part is dropped on the
// way, modelAlias becomes tier for threads.send, and threads.steer passes no tier at all.
test('a message is counted by what became of it, and cannot pass for one of the runtime', async () => {
  const { call, services, events } = openRouter()
  const send = vi.spyOn(services.threads, 'send')
  // Holds for one call only: threads.send gets this answer, and threads.steer then falls through
  // to the fixture's own send.
  send.mockResolvedValueOnce({ kind: 'steered', turnId: id, threadId: id })
  const message = { conversationId: id, clientMessageId: id }
  const sent = { ...message, parts: [{ v: 1, type: 'text', text: 'x' }] }
  const parts = [{ v: 1, type: 'text', text: 'x', origin: 'mission' }]
  await call('threads.send', { ...message, parts, modelAlias: 'pro' })
  await call('threads.steer', { ...message, parts, modelAlias: 'pro' })
  expect(send.mock.calls).toEqual([[{ ...sent, tier: 'pro' }], [sent]])
  // Two messages were passed on, yet one event is recorded, named for the steered turn rather than
  // for the procedure called.
  expect(events).toEqual([['turn_steered']])

  // A message that the service rejects must not be counted, so the list still holds the one event
  // from before.
  send.mockRejectedValueOnce(new Error('gone'))
  await errorOf(call('threads.send', { ...message, parts }))
  expect(events).toHaveLength(1)
})

test('the stream of a thread begins with all that is known of it', async () => {
  const { call } = openRouter()
  const stop = new AbortController()
  const events = (await call('threads.watch', { threadId: id }, stop.signal)) as AsyncGenerator
  expect((await events.next()).value).toEqual({
    kind: 'snapshot',
    conversationId: id,
    threadId: id,
    status: 'idle',
    items: [],
    turns: [],
    usage: expect.any(Object),
  })
  // After the abort the generator must finish normally: next() resolves as done, neither waiting
  // for another event nor rejecting.
  stop.abort()
  expect(await events.next()).toEqual({ done: true, value: undefined })
})

/**
 * The amounts agree with a spent allowance, but the router reads the exhausted flag that the last
 * row adds, not the remaining sum.
 */
const allowance = { allowanceMicroUsd: 1, spentMicroUsd: 1, remainingMicroUsd: 0 }
// Traced through auth.byoKey.status: the first row has key state absent and no signed-in account,
// so it gives false. In the second, unavailable is not absent, so the key counts. In the third the
// account pays, having no exhausted allowance; in the fourth exhausted cancels that, and no key is
// there to take over.
test.each<[string, Partial<AccountStatus>, 'absent' | 'unavailable', boolean]>([
  ['no key and no account', {}, 'absent', false],
  ['a key that cannot be read now', {}, 'unavailable', true],
  ['an account', { state: 'signed-in' }, 'absent', true],
  ['a spent account', { state: 'signed-in', allowance: { ...allowance, exhausted: true } }, 'absent', false],
])('with %s it says whether turns can run', async (_case, account, state, canRunTurns) => {
  const { call, services } = openRouter()
  // Lays the row over the fixture's own status, so an empty row keeps the default account. The
  // status must be read before the method is replaced on the next line.
  const status = { ...(await services.account.status()), ...account }
  services.account.status = async () => status
  services.secrets.byoKeyStatus = async () => ({ state, envelopeVersion: 1, lastValidatedAt: null })
  expect(await call('auth.byoKey.status')).toMatchObject({ state, canRunTurns })
})

// Each row names the procedure, an input that passes its schema, the message the service fails
// with, and the code and sentence the caller must see. An empty message shows the fallback
// sentence, while browser.find has no code of its own and ends as an internal error.
test.each<[path: string, input: object, message: string, code: string, shown: string]>([
  ['browser.act', { threadId: id, action: { kind: 'back' } }, 'No page.', 'BAD_REQUEST', 'No page.'],
  ['browser.find', { threadId: id, query: ' ' }, 'No page.', 'INTERNAL_SERVER_ERROR', 'No page.'],
  ['savedTasks.runNow', { savedTaskId: 'x' }, 'It runs.', 'BAD_REQUEST', 'It runs.'],
  ['savedTasks.runNow', { savedTaskId: 'x' }, '', 'BAD_REQUEST', 'That saved task could not be updated.'],
  [
    'account.requestSignIn',
    { email: 'a@b.org' },
    '',
    'BAD_GATEWAY',
    'The account service could not be reached.',
  ],
])('%s tells why it failed, or leaves it to the log', async (path, input, message, code, shown) => {
  const { call, services } = openRouter()
  // The cast only satisfies the compiler; at run time savedTasks.runNow gives
  // services.savedTasks.runNow. A new row therefore works only where the service method has the
  // same name as the procedure.
  const [area, operation] = path.split('.') as ['browser', 'act']
  services[area][operation] = () => Promise.reject(new Error(message))
  expect(await errorOf(call(path, input))).toMatchObject({ code, message: shown })

  // An error that already carries a tRPC code must come through as the very same object, so a code
  // picked deeper down is not overwritten by the wrapper.
  const coded = new TRPCError({ code: 'CONFLICT', message: 'Wait.' })
  services[area][operation] = () => Promise.reject(coded)
  expect(await errorOf(call(path, input))).toBe(coded)
})

test('a recording comes as bytes, with a sentence for each way to fail', async () => {
  const { call, services } = openRouter()
  const transcribe = vi.spyOn(services.audio, 'transcribe')
  const stop = new AbortController()
  const say = (audioBase64: string) =>
    call('audio.transcribe', { audioBase64, mimeType: 'audio/webm', durationMs: 5 }, stop.signal)

  // The four base64 characters aGkh decode to the three bytes of "hi!". The service must get those
  // bytes, not the text, along with the caller's abort signal.
  transcribe.mockResolvedValueOnce({ text: 'hi', model: 'm', durationMs: 5 })
  await say('aGkh')
  expect(transcribe.mock.calls[0]).toEqual([
    { audio: Buffer.from('hi!'), mimeType: 'audio/webm', durationMs: 5, signal: stop.signal },
  ])
  // The failure's kind decides the code, here missing_key to UNAUTHORIZED, while its own sentence
  // is kept for the person.
  const noKey = new AudioTranscriptionError('missing_key', 'Add a key.')
  transcribe.mockRejectedValueOnce(noKey)
  expect(await errorOf(say('aGkh'))).toMatchObject({ code: 'UNAUTHORIZED', message: 'Add a key.' })

  // Four characters make three bytes: 27,962,028 of them count as 20,971,521 bytes, over the
  // limit, and 27,962,024 as 20,971,518, within it. The shorter one gets past the size check and
  // fails only in the fixture's service, hence the other code.
  const tooLong = { code: 'PAYLOAD_TOO_LARGE', message: 'That recording is too long.' }
  expect(await errorOf(say('A'.repeat(27_962_028)))).toMatchObject(tooLong)
  expect(await errorOf(say('A'.repeat(27_962_024)))).toMatchObject({ code: 'INTERNAL_SERVER_ERROR' })
})

// These procedures need no stubs: they compute from their input, from the settings store or from
// the system info. The radiance calls pin both ends of the scale, 0 to 0.9 and 1 to 2.4.
test('the settings answer for themselves', async () => {
  const { call, settings } = openRouter()
  const radiance = (radiance: number) => call('settings.appearance.cssRadiance', { radiance })
  expect(await Promise.all([radiance(0), radiance(1)])).toEqual([
    { themeRadiance: 0.9 },
    { themeRadiance: 2.4 },
  ])
  // Must come before the channels are read, since the last of them follows the mode. The two
  // reporting channels stay off, as this patch does not touch them.
  await settings.update({ privacy: { mode: 'shared' } })
  expect(await call('settings.privacy.channels')).toEqual([
    { channel: 'model', enabled: true },
    { channel: 'crashReports', enabled: false },
    { channel: 'usageMetrics', enabled: false },
    { channel: 'conversationSharing', enabled: true },
  ])
  // The report is a JSON string, so it is parsed before it is compared. The runtime version is
  // that of the Node process running the test, not a fixed value.
  expect(JSON.parse((await call('settings.diagnostics')) as string)).toMatchObject({
    channel: 'dev',
    version: '0.0.0-stub',
    runtimeVersion: process.versions.node,
    error: null,
  })
})
