/*
 * Drives the updater service with a fake platform and fake timers. A test plays the update client:
 * it replaces `check` or `quitAndInstall`, raises events such as `available` and `downloaded`, and
 * moves the clock by hand. What the service did is read from three places: the state it returns,
 * the states it told its watchers, and the calls that the fake recorded. The service and the test
 * have to hold the same client, or the raised events would reach nobody.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Offer } from '../../platform/contract.ts'
import { fakePlatform } from '../../platform/fake.ts'
import type { UpdateState } from '../../shared/application.ts'
import type { ReleaseChannel } from '../../shared/settings/settings.ts'
import { type UpdaterOptions, UpdaterService } from './updater-service.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const offer = (version: string): Offer => ({ version, files: [{ url: 'x', sha512: 'abc', size: 1 }] })
/**
 * The same offer without `sha512`, which the service must refuse.
 */
const unchecked = (version: string): Offer => ({ version, files: [{ url: 'x', size: 1 }] })

async function startUpdater(options: Partial<UpdaterOptions> = {}) {
  const { updates, calls } = fakePlatform()
  const client = await updates.client()
  // Gives the first argument of each recorded call, so a call without arguments shows up as
  // undefined.
  const asked = (name: string) => calls.filter(call => call[0] === `updates.${name}`).map(call => call[1])
  const settings: { channel: ReleaseChannel; autoCheck: boolean } = { channel: 'stable', autoCheck: true }
  const work: { reason: string | null } = { reason: null }
  const updater = new UpdaterService({
    loadPort: updates.client,
    isPackaged: true,
    feedOverride: null,
    // Both functions read live objects, so a test can change the ring or the running work after
    // the service is built.
    settings: () => settings,
    busy: () => ({ busy: work.reason !== null, reason: work.reason }),
    ...options,
  })
  const told: UpdateState[] = []
  updater.watch(state => told.push(state))
  return { updater, client, asked, settings, work, told }
}

/** With an update whose bytes are there. */
async function startStaged() {
  const started = await startUpdater()
  // The event announces the version during the check. The bytes count as there only after
  // `downloaded` is raised below.
  started.client.check = async () => {
    started.client.raise('available', offer('2.0.0'))
    return offer('2.0.0')
  }
  await started.updater.check()
  started.client.raise('downloaded', offer('2.0.0'))
  return started
}

test('an unpackaged build without a feed of its own does nothing', async () => {
  const { updater, asked, told } = await startUpdater({ isPackaged: false })
  updater.start()
  updater.channelChanged()
  const inert = { phase: 'idle', detail: 'Updates arrive in the installed app.' }
  expect(await updater.check()).toEqual(inert)
  // Not even a timer may be left, so no later check can come from this build.
  expect([told, asked('setFeed'), vi.getTimerCount()]).toEqual([[], [], 0])
})

const base = 'https://updates.orvo.example/updates'
// `beta` shares the feed of `stable`, and `dev` that of `canary`. The feed override is given in
// each row but counts only for the unpackaged build.
test.each<[ReleaseChannel, boolean, string]>([
  ['stable', true, `${base}/stable`],
  ['beta', true, `${base}/stable`],
  ['canary', true, `${base}/canary`],
  ['dev', true, `${base}/canary`],
  ['stable', false, 'http://127.0.0.1/own'],
])('%s, packaged %s, reads %s', async (channel, isPackaged, url) => {
  const { updater, asked, settings } = await startUpdater({
    isPackaged,
    feedOverride: 'http://127.0.0.1/own',
  })
  settings.channel = channel
  updater.start()
  // The first check comes 15 seconds after the start: nothing at 14,999 ms, the feed one
  // millisecond later. The second check finds the same address and does not set it again.
  await vi.advanceTimersByTimeAsync(14_999)
  expect(asked('setFeed')).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(asked('setFeed')).toEqual([url])
  await updater.check()
  expect(asked('setFeed')).toEqual([url])
  expect(asked('check')).toHaveLength(2)
})

test('who wants no checks is asked for none', async () => {
  const { updater, asked, settings } = await startUpdater()
  settings.autoCheck = false
  updater.start()
  // Four times the wait before a first check.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked('check')).toEqual([])
})

test('a restart waits for work in flight, and tells the windows that they must close', async () => {
  const { updater, client, asked, work, told } = await startUpdater()
  const intents: boolean[] = []
  updater.onInstallIntent(installing => intents.push(installing))
  client.check = async () => offer('2.0.0')
  await updater.check()
  client.raise('available', offer('2.0.0'))
  // Two steps of progress lead to one `downloading` state below, since the percentage is no part
  // of the state and an equal state is not told again.
  client.raise('progress', { percent: 1 })
  client.raise('progress', { percent: 2 })
  work.reason = 'a task is running'
  client.raise('downloaded', offer('2.0.0'))
  expect(await updater.installNow()).toMatchObject({
    phase: 'blocked_by_work',
    busyReason: 'a task is running',
  })
  // Once the work ends, the service notices by itself within five seconds. It goes back to
  // `downloaded` and does not restart unasked, so no intent and no `quitAndInstall` may be
  // recorded yet.
  work.reason = null
  await vi.advanceTimersByTimeAsync(5000)
  expect(told).toEqual([
    { phase: 'checking' },
    { phase: 'available', version: '2.0.0' },
    { phase: 'downloading', version: '2.0.0' },
    { phase: 'downloaded', version: '2.0.0', busyReason: 'a task is running' },
    { phase: 'blocked_by_work', version: '2.0.0', busyReason: 'a task is running' },
    { phase: 'downloaded', version: '2.0.0', busyReason: null },
  ])
  expect([intents, asked('quitAndInstall')]).toEqual([[], []])
  expect(await updater.installNow()).toEqual({ phase: 'installing', version: '2.0.0' })
  // Neither a repeated event nor a second request may start the install again. The single
  // undefined below is one `quitAndInstall` without arguments.
  client.raise('downloaded', offer('2.0.0'))
  await updater.installNow()
  expect([intents, asked('quitAndInstall'), updater.isInstalling]).toEqual([[true], [undefined], true])
})

// Three ways to fail: silence, an error event after 100 ms, and an exception from the call itself.
// All must end in the same state.
test.each<[string, (client: Awaited<ReturnType<typeof startStaged>>['client']) => void]>([
  ['never ends the application', () => {}],
  ['fails later', client => setTimeout(() => client.raise('error', new Error('EACCES')), 100)],
  [
    'fails at once',
    () => {
      throw new Error('no target')
    },
  ],
])('an install that %s leaves the update ready', async (_case, quitAndInstall) => {
  const { updater, client } = await startStaged()
  const intents: boolean[] = []
  updater.onInstallIntent(installing => intents.push(installing))
  client.quitAndInstall = () => quitAndInstall(client)
  await updater.installNow()
  // Long enough for the service to give up on a client that says nothing.
  await vi.advanceTimersByTimeAsync(45_000)
  expect(updater.state()).toEqual({
    phase: 'downloaded',
    version: '2.0.0',
    detail: 'The restart did not begin. The update is still ready — try again.',
    busyReason: null,
  })
  // The false takes back the announced restart, so the windows learn that they need not close. It
  // follows a true even where the call throws at once, so the intent goes out before the call.
  expect([intents, updater.isInstalling]).toEqual([[true, false], false])
})

test('a version offered without a checksum is not taken until it is offered with one', async () => {
  const { updater, client } = await startUpdater()
  // With null as the answer, only the events raised by hand bring a version.
  client.check = async () => null
  await updater.check()
  client.raise('available', unchecked('2.0.0'))
  const refused = {
    phase: 'error',
    detail: 'This update was published without a checksum, so it was not installed.',
  }
  expect(updater.state()).toEqual(refused)
  // Another check must not make it forget.
  await updater.check()
  client.raise('downloaded', unchecked('2.0.0'))
  expect(updater.state().phase).not.toBe('downloaded')

  // A checksum on the offer itself is enough here, without a list of files.
  client.raise('available', { version: '2.0.0', sha512: 'abc' })
  client.raise('downloaded', offer('2.0.0'))
  expect(updater.state()).toMatchObject({ phase: 'downloaded', version: '2.0.0' })
})

test('a failed check leaves a downloaded update ready', async () => {
  const { updater, client } = await startStaged()
  // The network sentence would fit this message, but the update already on disk matters more, so
  // the phase stays and only the detail changes.
  client.check = async () => {
    throw new Error('net::ECONNREFUSED')
  }
  expect(await updater.check()).toEqual({
    phase: 'downloaded',
    version: '2.0.0',
    detail: 'The last check could not be completed. The downloaded update is still ready.',
    busyReason: null,
  })
})

// The rows also cover upper and lower case, as in `SHA512`, and end with a message that no pattern
// knows.
test.each([
  ['net::ERR_404', 'The update server could not be reached. Check your connection and try again.'],
  ['The server answered 404.', 'This channel has no update published yet.'],
  ['Another SHA512', 'The download did not match its checksum, so it was discarded.'],
  ['A wrong signature', 'The update was not signed correctly, so it was not installed.'],
  [
    'This copy needs Node.js 24, and this is 22.1.0.',
    'This update needs another version of Node.js, so it was not installed.',
  ],
  ['It could not be parsed.', 'The update information could not be read.'],
  ['The server answered 500.', 'The update check could not be completed.'],
])('"%s" reads "%s", for five minutes', async (message, detail) => {
  const { updater, client } = await startUpdater()
  client.check = () => Promise.reject(new Error(message))
  expect(await updater.check()).toEqual({ phase: 'error', detail })
  // `start` was never called, so it is the expiry of the error and not a new check that brings
  // back `idle`.
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect(updater.state()).toEqual({ phase: 'idle' })
})

test('another ring drops what the last one brought, and what its check still has to say', async () => {
  const { updater, client, asked, settings } = await startStaged()
  // Holds the reject function of the hanging check, so the test can let it fail after the ring has
  // changed.
  let failLate = (_error: Error) => {}
  client.check = () =>
    new Promise((_resolve, reject) => {
      failLate = reject
    })
  const late = updater.check()
  // Moving the clock by nothing still lets pending promises run, so the client's `check` is called
  // and `failLate` is set.
  await vi.advanceTimersByTimeAsync(0)

  settings.channel = 'canary'
  // The event decides, not the returned offer: `none` makes the state `not_available` although a
  // version comes back.
  client.check = async () => {
    client.raise('none', {})
    return offer('1.0.0')
  }
  updater.channelChanged()
  await vi.advanceTimersByTimeAsync(0)
  failLate(new Error('aborted'))
  // The old check answers with the state of the new ring, and its own failure is dropped. The
  // version staged from the old ring is gone too, so there is nothing to install.
  expect(await late).toEqual({ phase: 'not_available' })
  expect(asked('setFeed')).toEqual([`${base}/stable`, `${base}/canary`])
  expect(await updater.installNow()).toEqual({ phase: 'not_available' })
})

test('a client that could not be loaded is loaded by the next check', async () => {
  const { updates } = fakePlatform()
  const loadPort = vi.fn(updates.client).mockRejectedValueOnce(new Error('gone'))
  const { updater } = await startUpdater({ loadPort })
  expect(await updater.check()).toMatchObject({ phase: 'error' })
  // Two calls in all: the one that failed, and one that both of these checks share.
  await Promise.all([updater.check(), updater.check()])
  expect(loadPort).toHaveBeenCalledTimes(2)
})

test('nothing moves a stopped service', async () => {
  const { updater, client, asked, told } = await startStaged()
  // Counted before the stop, so a state told by the stop itself would fail the test as well.
  const before = told.length
  updater.stop()
  client.raise('none', {})
  await updater.installNow()
  await updater.check()
  expect([told.length, asked('quitAndInstall'), vi.getTimerCount()]).toEqual([before, [], 0])
})
