/*
 * Exercises ApprovalBridge against test databases and a fake clock. Each `launch()` builds a
 * bridge whose presenter keeps the open cards in a map, and two launches within one test share the
 * stores, so the second stands for a later run of the application. A request that opens a card
 * settles only once that card is answered, held or denied, so tests start it without awaiting, act
 * on the newest card, and then check the decision, the cards left and the audit log.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ApprovalResponse, PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { deleteConversation, type EntityStores, verifyChain } from '../../db/index.ts'
import { ApprovalBridge } from './approval-bridge.ts'
import { commandRequest as command } from './command-request.fixture.ts'

const THREAD = 'thread of a'
const MINUTE = 60_000

let stores: EntityStores
beforeEach(() => {
  // The bridge's timeouts and its clock readings both follow this fake time, so ten minutes or an
  // hour pass at once. The cleanup is registered right after, so real timers come back even when a
  // test fails.
  vi.useFakeTimers({ now: 1_800_000_000_000 })
  onTestFinished(() => void vi.useRealTimers())
  stores = testDatabases()
  startTestTask(stores, 'a')
})

/** A bridge as one run of the application has it. */
function launch() {
  // A Map keeps insertion order, and a dismissed card is deleted, so the last value is the card
  // that was presented most recently.
  const shown = new Map<string, PresentedApproval>()
  const resumed: string[] = []
  const bridge = new ApprovalBridge({
    db: stores.app,
    presenter: {
      present: card => void shown.set(card.requestId, card),
      presentMany: cards => {
        for (const card of cards) shown.set(card.requestId, card)
      },
      dismiss: id => void shown.delete(id),
    },
    resume: (card, outcome) => void resumed.push(`${outcome} ${card.requestId}`),
    log: () => {},
  })
  const card = () => {
    const last = [...shown.values()].at(-1)
    if (!last) throw new Error('No card is shown.')
    return last
  }
  return {
    bridge,
    resumed,
    cards: () => [...shown.values()],
    card,
    /** Answers the newest card once the keyboard is quiet. */
    answer(decision: ApprovalResponse['decision'], more: Partial<ApprovalResponse> = {}) {
      // The bridge refuses an allowing answer while less than 500 ms have passed, so exactly 500
      // is enough. The clock moves with every call: sixty answers take 30 seconds of fake time.
      vi.advanceTimersByTime(500)
      const { requestId, fingerprint } = card()
      // `more` is spread last so that a test can replace the card's own fingerprint with a wrong
      // one.
      return bridge.resolve({ requestId, fingerprint, decision, ...more })
    },
  }
}

const audited = () =>
  stores.app.all('SELECT * FROM audit_log').map(({ actor, kind, decision }) => `${actor} ${kind} ${decision}`)

test('the person allows, and denies, one exact action', async () => {
  const { bridge, answer, cards } = launch()
  const first = bridge.requestCommandApproval(command('touch a'))
  // The counters are read before the card itself is counted, so the first card shows a session
  // count of 0.
  expect(cards()).toMatchObject([{ kind: 'command', held: false, guardian: null, counters: { session: 0 } }])
  expect(answer('allow_once')).toEqual({ accepted: true, reason: null })
  expect(await first).toEqual({ decision: 'allow_once', source: 'person' })

  const second = bridge.requestCommandApproval(command('touch a'))
  expect(answer('deny', { reason: 'Not now.' })).toMatchObject({ accepted: true })
  expect(await second).toEqual({ decision: 'deny', source: 'person', reason: 'Not now.' })
  expect(cards()).toEqual([])
  expect(audited()).toEqual(['user approval allow_once', 'user approval deny'])
  expect(await verifyChain(stores.app)).toMatchObject({ ok: true })
})

test('an action that is not the one that was classified gets no card', async () => {
  const { bridge, cards } = launch()
  // Only the text is swapped; the fingerprint still belongs to `touch a`. The bridge computes its
  // own from the request's facts, finds that the two differ and denies before any card is made.
  const request = { ...command('touch a'), command: 'touch b' }
  expect(await bridge.requestCommandApproval(request)).toEqual({
    decision: 'deny',
    reason: 'The approval facts did not match their canonical fingerprint.',
  })
  expect(cards()).toEqual([])
  // The log names what would have run.
  const { fingerprint } = command('touch b', { argvTokens: request.argvTokens })
  // The recorded subject is the fingerprint the bridge computed from the altered text and the
  // unchanged tokens, not the one the request carried.
  expect(stores.app.all('SELECT subject FROM audit_log')).toEqual([{ subject: fingerprint }])
})

test('a network request of its own is refused without a card', async () => {
  const { bridge, cards } = launch()
  const host = 'a.example'
  const address = { host, punycodeHost: host, requestedUrl: `https://${host}/`, homoglyphWarning: false }
  const asked = bridge.requestNetworkApproval({ ...from, ...address, method: 'GET', bodyBytes: 0 })
  // `cards()` is read before the await, so this also shows that no card was open while the request
  // was being decided.
  expect([cards(), await asked]).toMatchObject([[], { decision: 'deny' }])
  expect(audited()).toEqual(['system approval deny'])
})

test('an answer that may not be meant for the card does not allow it', async () => {
  const { bridge, card, answer } = launch()
  const asked = bridge.requestCommandApproval(command('git push --force'))
  const { requestId, fingerprint, confirmationPhrase } = card()
  // 200 ms is inside the quiet window of 500 ms, so the early answer is refused before its missing
  // confirmation is even looked at.
  vi.advanceTimersByTime(200)
  const early = { requestId, fingerprint, decision: 'allow_once' as const }
  expect(bridge.resolve(early).reason).toContain('keyboard-quiet')
  // The clock now stands at 700 ms after the card appeared, so the answer gets past the quiet
  // window and fails at the typed phrase instead.
  expect(answer('allow_once').reason).toBe('the typed confirmation did not match')
  const confirmationToken = confirmationPhrase ?? ''
  // The right phrase is needed here to get past the first rule and reach the second one: this card
  // offers no trust for the whole task.
  expect(answer('allow_task', { confirmationToken }).reason).toContain('cannot be trusted for a whole task')
  expect(answer('allow_once', { confirmationToken })).toMatchObject({ accepted: true })
  // The three refusals before this left the card open and the request waiting, since the bridge
  // returns from them without taking the card.
  expect(await asked).toMatchObject({ decision: 'allow_once', confirmationToken })
  expect(bridge.resolve(early).reason).toBe('unknown or already-resolved approval request')

  const changed = bridge.requestCommandApproval(command('touch a'))
  // A wrong fingerprint is different from the other refusals: it uses up the live card, and
  // whoever asked gets a denial.
  expect(answer('allow_once', { fingerprint: 'f'.repeat(64) }).reason).toBe('fingerprint mismatch')
  expect(await changed).toMatchObject({ decision: 'deny', reason: expect.stringContaining('changed') })
})

test('a card can still be allowed when the clock is set back under it', async () => {
  const { bridge, answer } = launch()
  const asked = bridge.requestCommandApproval(command('touch a'))
  // Setting the system time fires no timers. The card now seems to have been shown 3,599,500 ms in
  // the future by the time it is answered; the negative age skips the quiet window, which would
  // otherwise refuse the person for an hour.
  vi.setSystemTime(Date.now() - 60 * MINUTE)
  expect(answer('allow_once')).toEqual({ accepted: true, reason: null })
  expect(await asked).toMatchObject({ decision: 'allow_once' })
})

test('trust for a task lasts an hour, while the person is there and does not stop it', async () => {
  const { bridge, answer, cards } = launch()
  const first = bridge.requestCommandApproval(command('touch a'))
  answer('allow_task')
  const label = 'Allow sandboxed commands for the rest of this task'
  // The agent is told `allow_once` even though the person chose `allow_task`: the wider trust
  // stays inside the bridge and is looked up at each later request.
  expect(await first).toMatchObject({ decision: 'allow_once', reason: label })
  // The order matters: the trust is logged while the answer is handled, the decision itself only
  // when the waiting request continues.
  expect(audited()).toEqual(['user policy_change allow_session', 'user approval allow_once'])
  expect(await bridge.requestCommandApproval(command('touch b'))).toEqual({
    decision: 'allow_once',
    source: 'person',
    reason: `${label} — you allowed this earlier in this task.`,
  })
  void bridge.requestCommandApproval(command('touch b', { threadId: 'thread of b' }))
  // One card in all: `touch b` went through without one in the trusted thread, while the same
  // command from another thread had to ask.
  expect(cards()).toMatchObject([{ threadId: 'thread of b' }])
  answer('deny')

  vi.advanceTimersByTime(60 * MINUTE)
  void bridge.requestCommandApproval(command('touch b'))
  expect(cards()).toHaveLength(1)
  answer('allow_task')
  // Leaving drops the trust, and coming back does not restore it, so the next command opens a card
  // again.
  bridge.setThreadContext(THREAD, { attended: false })
  bridge.setThreadContext(THREAD, { attended: true })
  void bridge.requestCommandApproval(command('touch b'))
  expect(cards()).toHaveLength(1)
  answer('allow_task')
  // Stopping the task ends its trust as well as its held cards, although no card is held here.
  bridge.cancelThreadHolds(THREAD, 'The task was stopped.')
  void bridge.requestCommandApproval(command('touch b'))
  expect(cards()).toHaveLength(1)
})

test('trust that cannot be written down is not given', async () => {
  const { bridge, answer, cards } = launch()
  void bridge.requestCommandApproval(command('touch a'))
  // With the table renamed, every write to the audit log fails.
  stores.app.exec('ALTER TABLE audit_log RENAME TO gone')
  expect(() => answer('allow_task')).toThrow()
  stores.app.exec('ALTER TABLE gone RENAME TO audit_log')
  void bridge.requestCommandApproval(command('touch b'))
  // The failed answer threw before the first card was taken down, so that card is still open, and
  // the second command needs one of its own because no trust was stored.
  expect(cards()).toHaveLength(2)
})

test('a decision that cannot be written down is no decision', async () => {
  const { bridge, answer, cards, resumed } = launch()
  const held = bridge.requestCommandApproval(command('touch a'))
  answer('hold')
  // The hold is logged only when the request continues after the answer. Without this await, that
  // write would fall after the table has been renamed.
  await held
  const asked = bridge.requestCommandApproval(command('touch b'))
  stores.app.exec('ALTER TABLE audit_log RENAME TO gone')
  // This answer does not throw: for a live card it only settles the promise, and the failing write
  // happens in the waiting request, which therefore rejects.
  answer('allow_once')
  await expect(asked).rejects.toThrow()

  // The held one is settled all the same, so its task has to ask anew.
  expect(() => answer('allow_once')).toThrow()
  // The task is woken with `approved` although the answer threw. No grant came of it, so the same
  // command below gets a fresh live card instead of passing.
  expect(resumed).toEqual([expect.stringContaining('approved')])
  stores.app.exec('ALTER TABLE gone RENAME TO audit_log')
  void bridge.requestCommandApproval(command('touch a'))
  expect(cards()).toMatchObject([{ held: false }])
})

test('asking stops after sixty cards in an hour', async () => {
  const { bridge, answer } = launch()
  for (let shown = 0; shown < 60; shown++) {
    void bridge.requestCommandApproval(command(`touch ${shown}`))
    answer('deny')
  }
  const refused = { decision: 'deny', reason: expect.stringContaining('Too many approvals') }
  expect(await bridge.requestCommandApproval(command('touch a'))).toEqual(refused)
  // The sixty cards were shown 500 ms apart, the last at 29.5 seconds. The clock now stands at one
  // hour and 30 seconds, so even that one is just outside the window and the count is back to 0.
  vi.advanceTimersByTime(60 * MINUTE)
  void bridge.requestCommandApproval(command('touch a'))
  expect(answer('allow_once')).toMatchObject({ accepted: true })
})

test('a page’s forms can be sent one after another, however many there are, while the person allows them', async () => {
  const { bridge, answer } = launch()
  const save = { ...fill, action: 'click', allowTaskGrant: false }
  // Allowed browser cards without a task offer are taken out of the hourly count again, so the
  // first sixty leave it at 0. Denied ones stay in it, so the next sixty bring it to the limit and
  // the request after them is refused.
  for (const decision of ['allow_once', 'deny'] as const) {
    for (let sent = 0; sent < 60; sent++) {
      const asked = bridge.requestBrowserApproval(save)
      answer(decision)
      // The await is needed for the count: an allowed card is removed from it only when its
      // request continues.
      expect(await asked).toMatchObject({ decision, source: 'person' })
    }
  }
  const { reason } = await bridge.requestBrowserApproval(save)
  expect(reason).toContain('Too many approvals')
})

test('an approved card of an earlier run lets its action through once', async () => {
  const before = launch()
  const asked = before.bridge.requestCommandApproval(command('touch a'))
  // Exactly the timeout of a live card, so its timer fires and turns it into a held one.
  vi.advanceTimersByTime(10 * MINUTE)
  expect(await asked).toEqual({
    decision: 'hold',
    reason: 'No one answered in time, so this is waiting for you.',
  })
  // Held cards have no quiet window, hence the 0.
  const held = { held: true, acceptDecisionsAfter: 0 }
  expect(before.cards()).toMatchObject([{ ...held, grantOffer: { scope: 'commands' } }])

  const { bridge, cards, answer, resumed } = launch()
  bridge.hydrateHolds(() => true)
  // The task offer is not carried over into a later run: the restored card can only be allowed by
  // itself.
  expect(cards()).toMatchObject([{ ...held, grantOffer: null }])
  const [id] = cards().map(({ requestId }) => requestId)
  // Unlike a live card, a held one survives a wrong fingerprint and can still be answered, as the
  // next answers show.
  expect(answer('allow_once', { fingerprint: 'f'.repeat(64) }).reason).toBe('fingerprint mismatch')
  expect(answer('allow_task').reason).toContain('cannot be trusted for a whole task')
  expect(answer('allow_once')).toMatchObject({ accepted: true })
  expect(resumed).toEqual([`approved ${id}`])

  // Another turn of the task ends before the one that goes on with the action.
  bridge.clearThreadGrants(THREAD, requestId => requestId === id)
  expect(await bridge.requestCommandApproval(command('touch a'))).toEqual({
    decision: 'allow_once',
    source: 'person',
    reason: 'You approved this exact action earlier.',
  })
  // The grant was spent by the request before this one, so the very same command has to ask again.
  void bridge.requestCommandApproval(command('touch a'))
  expect(cards()).toHaveLength(1)
  // The last request is missing here because it is still waiting; a decision is logged once it is
  // made.
  expect(audited()).toEqual(['system approval hold', 'user approval allow_once', 'user approval consumed'])
  // The first run's window, were it still open, comes too late.
  expect(before.answer('allow_once').reason).toBe('that request has already been answered')
  // The first run must not wake the task too, or one approval would be acted on twice.
  expect(before.resumed).toEqual([])
})

// Each row names what ends a single-use grant and does it. In the first, the callback answers
// false for every card, meaning no message is left that would bring the task back to the approved
// action.
test.each<[string, (bridge: ApprovalBridge) => unknown]>([
  ['the turn that had to use it', bridge => bridge.clearThreadGrants(THREAD, () => false)],
  ['half an hour', () => vi.advanceTimersByTime(30 * MINUTE)],
  ['a stop of its task', bridge => bridge.cancelThreadHolds(THREAD, 'The task was stopped.')],
])('a grant ends with %s', async (_, end) => {
  const { bridge, answer, cards } = launch()
  void bridge.requestCommandApproval(command('touch a'))
  answer('hold')
  // Putting the card off presents it again as held before `resolve` returns, so this second answer
  // goes to the held card and creates the grant.
  answer('allow_once')
  end(bridge)
  void bridge.requestCommandApproval(command('touch a'))
  expect(cards()).toMatchObject([{ held: false }])
})

const from = { threadId: THREAD, turnId: 'turn', callId: 'call', rung: 2, policyReason: '' } as const
/**
 * `shownInput` plays no part in the fingerprint; connector, operation and `inputSummary` do.
 */
const mail = {
  ...from,
  connectorId: 'gmail',
  operation: 'messages.send',
  allowTaskGrant: false,
  inputSummary: '{"to":"ada@a.example"}',
  shownInput: '{"to":"ada@a.example"}',
}
/**
 * These constants must stand above the table that uses them: `test.each` reads `fill.inputSummary`
 * while the module loads, whereas the test bodies run later.
 */
const fill = {
  ...from,
  action: 'fill',
  origin: 'https://a.example',
  tabId: 'tab',
  allowTaskGrant: true,
  inputSummary: 'input — City\nExact action: {"kind":"fill","value":"Rome"}',
}
/**
 * A request in waiting: the table is built before any bridge exists, so each row holds functions
 * that ask once they are given one.
 */
type Ask = (bridge: ApprovalBridge) => Promise<unknown>
const run =
  (line: string, more = {}): Ask =>
  bridge =>
    bridge.requestCommandApproval(command(line, more))
const send =
  (more = {}): Ask =>
  bridge =>
    bridge.requestConnectorApproval({ ...mail, ...more })
const fillIn =
  (more = {}): Ask =>
  bridge =>
    bridge.requestBrowserApproval({ ...fill, ...more })
// The two requests of a row come from the same thread and differ in one fact that the fingerprint
// covers.
test.each<[string, Ask, Ask]>([
  ['another command', run('touch a'), run('touch b')],
  ['the command with the network', run('touch a'), run('touch a', { networkRequested: true })],
  ['another mail', send(), send({ inputSummary: '{"to":"eve@a.example"}' })],
  ['another operation', send(), send({ operation: 'drafts.create' })],
  ['another service', send(), send({ connectorId: 'slack' })],
  ['another text', fillIn(), fillIn({ inputSummary: fill.inputSummary.replace('Rome', 'Oslo') })],
  ['another site', fillIn(), fillIn({ origin: 'https://b.example' })],
  ['another tab', fillIn(), fillIn({ tabId: 'second' })],
])('a held action that was approved does not let %s through', async (_, approved, other) => {
  const { bridge, answer, cards } = launch()
  void approved(bridge)
  answer('hold')
  answer('allow_once')
  void other(bridge)
  // The other action is tried first. It opens a card and must leave the grant unspent, which the
  // next line proves by letting the approved action through.
  expect(cards()).toHaveLength(1)
  expect(await approved(bridge)).toMatchObject({ decision: 'allow_once' })
})

test('putting a card off allows nothing, however often', async () => {
  const { bridge, answer, cards, resumed } = launch()
  const asked = bridge.requestCommandApproval(command('touch a'))
  answer('hold')
  expect(await asked).toMatchObject({ decision: 'hold', source: 'person' })
  // The first `hold` settled the request and this one reaches the held card, which simply stays.
  // Nothing is resumed, because nothing was decided.
  expect(answer('hold')).toMatchObject({ accepted: true })
  expect(cards()).toMatchObject([{ held: true }])
  expect(resumed).toEqual([])
})

test('an action that waits for an answer has one card, however often the agent asks for it', async () => {
  const { bridge, answer, cards } = launch()
  void bridge.requestCommandApproval(command('touch a'))
  void bridge.requestCommandApproval(command('touch b'))
  bridge.holdAllPending()
  const again = bridge.requestCommandApproval(command('touch a'))
  // Asking again for `touch a` withdrew its held card and opened a live one, which is now the
  // newest. `touch b` keeps its held card.
  expect(cards()).toMatchObject([{ action: { command: { text: 'touch b' } }, held: true }, { held: false }])
  answer('allow_task')
  expect(await again).toMatchObject({ decision: 'allow_once' })
  // The trust given on the card for `touch a` covers this command too, and its held card is
  // withdrawn, so none is left.
  expect(await bridge.requestCommandApproval(command('touch b'))).toMatchObject({ decision: 'allow_once' })
  expect(cards()).toEqual([])

  bridge.setThreadContext(THREAD, { attended: false })
  for (let attempt = 0; attempt < 2; attempt++)
    expect(await bridge.requestCommandApproval(command('touch a'))).toMatchObject({ decision: 'hold' })
  expect(cards()).toHaveLength(1)
  const next = launch()
  next.bridge.hydrateHolds(() => true)
  // The database, too, has a single waiting entry for the action; otherwise a later run would show
  // it twice.
  expect(next.cards()).toHaveLength(1)
})

test('a card that ran out while the machine slept is held, whatever its answer', async () => {
  const { bridge, answer, cards } = launch()
  const asked = bridge.requestCommandApproval(command('touch a'))
  // Moves the clock past the expiry without firing the timer, as sleep does. The check in
  // `resolve` then has to notice it.
  vi.setSystemTime(Date.now() + 10 * MINUTE)
  expect(answer('allow_once').reason).toBe('expired')
  expect(await asked).toMatchObject({ decision: 'hold' })
  expect(cards()).toMatchObject([{ held: true }])
})

test('nothing is asked while nobody is there, and a full queue refuses', async () => {
  const { bridge, cards } = launch()
  bridge.setThreadContext(THREAD, { attended: false })
  // A different file each time gives each request its own fingerprint; repeats of one action would
  // share a card and never fill the queue.
  const ask = (file: number) => bridge.requestCommandApproval(command(`touch ${file}`))
  for (let held = 0; held < 25; held++) expect(await ask(held)).toMatchObject({ decision: 'hold' })
  // The 26th request is denied rather than held, so the agent is not left waiting for a card that
  // does not exist.
  expect(await ask(25)).toEqual({
    decision: 'deny',
    reason: expect.stringContaining('already waiting for you'),
  })
  expect(cards()).toHaveLength(25)
  // A card held while nobody is there was never asked live, so the session count is still 0 after
  // 25 of them.
  expect(cards().at(-1)).toMatchObject({ held: true, grantOffer: null, counters: { session: 0 } })

  bridge.cancelThreadHolds(THREAD, 'The task was stopped.')
  expect(cards()).toEqual([])
  // Only the end of the log is compared, because the 25 holds and the one denial come before the
  // cancellations.
  expect(audited().slice(-25)).toEqual(Array(25).fill('system approval cancelled'))
})

test('what cannot be written down to wait is refused', async () => {
  const { bridge, cards, answer } = launch()
  // No task was started for this thread, so the hold cannot be stored. Reporting it as held would
  // promise a card that a later run could not bring back.
  const asked = bridge.requestCommandApproval(command('touch a', { threadId: 'of no task' }))
  answer('hold')
  expect(await asked).toEqual({
    decision: 'deny',
    reason: expect.stringContaining('could not be written down'),
  })
  expect(cards()).toEqual([])
})

test('cards that nobody can answer any more go away', async () => {
  // The second thread needs a task of its own, or its card could not be held.
  startTestTask(stores, 'b')
  const { bridge, cards, answer } = launch()
  for (const threadId of [THREAD, 'thread of b']) {
    void bridge.requestCommandApproval(command('touch a', { threadId }))
    answer('hold')
  }
  const next = launch()
  // The callback disowns the second thread: its card is not shown, and its stored entry is marked
  // as cancelled.
  next.bridge.hydrateHolds(threadId => threadId === THREAD)
  expect(next.cards()).toMatchObject([{ threadId: THREAD }])
  expect(stores.app.all("SELECT thread_id FROM pending_effects WHERE state = 'cancelled'")).toEqual([
    { thread_id: 'thread of b' },
  ])

  deleteConversation(stores.app, 'a')
  // The conversation is already deleted at this point, yet the card on the screen still has to go.
  bridge.cancelThreadHolds(THREAD, 'This task was removed.')
  expect(cards()).toMatchObject([{ threadId: 'thread of b' }])
  // Held cards expire as well: after seven days this one refuses the answer and leaves the screen.
  vi.advanceTimersByTime(7 * 24 * 60 * MINUTE)
  expect(answer('allow_once').reason).toBe('expired')
  expect(cards()).toEqual([])
})

test('the end of a run, and a stop, answer everyone who waits', async () => {
  const { bridge, cards } = launch()
  const stopped = bridge.requestCommandApproval(command('touch a'))
  bridge.denyThreadPending(THREAD, 'The task was stopped.')
  expect(await stopped).toEqual({ decision: 'deny', reason: 'The task was stopped.' })
  const asked = ['touch a', 'touch b'].map(line => bridge.requestCommandApproval(command(line)))
  bridge.holdAllPending()
  // Both requests are answered with a hold, so no caller is left waiting when the application
  // closes.
  expect((await Promise.all(asked)).map(({ reason }) => reason)).toEqual(
    Array(2).fill('Orvo closed before this was answered, so it is waiting for you.'),
  )
  expect(cards().map(({ held }) => held)).toEqual([true, true])
  // Taking a card down must clear its ten-minute timer, or the timer would outlive the request it
  // belongs to.
  expect(vi.getTimerCount()).toBe(0)
})
