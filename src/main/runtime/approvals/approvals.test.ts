/*
 * Tests `Approvals` on test databases and a fake platform, so that a request passes through the
 * real bridge, cards and notifier. `ask` starts a request whose promise may stay open until
 * `answer` or `endTurn` settles it, which is why some tests keep the promise or discard it instead
 * of awaiting it at once. The stores are new for each test, and `launch` builds its `Approvals` on
 * top of whatever the test has already stored there.
 */
import { beforeEach, expect, test } from 'vitest'
import { fakePlatform } from '../../../platform/fake.ts'
import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import { DEFAULT_SETTINGS } from '../../../shared/settings/default-settings.ts'
import type { ApprovalResponse } from '../../../shared/tasks/approvals.ts'
import { commandRequest } from '../../agent/approvals/command-request.fixture.ts'
import { DesktopNotifier } from '../../agent/desktop-notifier.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { clearQueuedTurns, countQueuedTurns, type EntityStores, setThreadAttended } from '../../db/index.ts'
import { appendDaemonAudit } from '../daemon/daemon-audit.ts'
import { TaskEvents } from '../threads/task-events.ts'
import { Approvals } from './approvals.ts'

const THREAD = 'thread of a'
/**
 * The cast lets a test give only the fields that `endTurn` looks at, such as the status.
 */
const turn = (end: Partial<TurnRecord>) => ({ threadId: THREAD, ...end }) as TurnRecord

let stores: EntityStores
beforeEach(() => {
  stores = testDatabases()
  startTestTask(stores, 'a')
})

function launch() {
  const { notices, calls } = fakePlatform()
  const approvals = new Approvals({
    db: stores.app,
    notifier: new DesktopNotifier({
      notices,
      window: () => undefined,
      preferences: () => DEFAULT_SETTINGS.notifications,
    }),
    // Without a conversation for the thread, an answer to a held card would queue no message, and
    // the tests that count queued turns would find none.
    conversationForThread: threadId => (threadId === THREAD ? 'a' : undefined),
    events: new TaskEvents(),
    log: () => {},
  })
  const pending = () => approvals.service.pending()
  return {
    approvals,
    calls,
    pending,
    ask: (command = 'touch a') => approvals.bridge.requestCommandApproval(commandRequest(command)),
    // Sends each open card back with its own fingerprint. A card answered with `hold` stays in the
    // list, so a second call reaches the same card: `hold` and then `allow_once` is an approval
    // given later.
    async answer(decision: ApprovalResponse['decision']) {
      for (const { requestId, fingerprint } of await pending())
        await approvals.service.respond({ requestId, fingerprint, decision })
    },
  }
}

test('a card outlives its turn only as a question for later, and not when the person stopped it', async () => {
  const { approvals, ask, pending, calls } = launch()
  const late = ask()
  // A failed turn turns its live cards into held ones, while an interrupted turn without an end
  // cause denies them.
  approvals.endTurn(turn({ status: 'failed', error: 'The turn stopped at its 10-minute safety limit.' }))
  expect(await late).toMatchObject({ decision: 'hold' })
  const stopped = ask('touch b')
  approvals.endTurn(turn({ status: 'interrupted' }))
  expect(await stopped).toEqual({ decision: 'deny', reason: 'The task was stopped.' })
  // Only the first card is left, now held; the denied one is gone.
  expect(await pending()).toMatchObject([{ held: true }])
  // One notice for each of the two live cards. Turning the first into a held card adds none.
  expect(calls.filter(([name]) => name === 'notices.show')).toHaveLength(2)
  expect(calls.findLast(([name]) => name === 'notices.setBadge')).toEqual(['notices.setBadge', '1'])
})

test('what was approved later may run until the message that asks for it has had its turn, and that has not failed', async () => {
  const { approvals, ask, answer } = launch()
  void ask()
  await answer('hold')
  await answer('allow_once')
  // The approval has queued a message under the card's request id. As long as that message waits,
  // a completed turn leaves the grant in place.
  approvals.endTurn(turn({ status: 'completed' }))
  // Emptying the queue stands for the message getting its turn.
  clearQueuedTurns(stores.app, THREAD)
  // A failed turn returns before any grants are cleared, so a retry can still use the approval.
  approvals.endTurn(turn({ status: 'failed', error: 'Claude is busy right now.' }))
  expect(await ask()).toMatchObject({ decision: 'allow_once' })

  void ask()
  await answer('hold')
  await answer('allow_once')
  clearQueuedTurns(stores.app, THREAD)
  // Now nothing is queued and the turn has completed, so the grant is cleared and the same request
  // has to put up a new card.
  approvals.endTurn(turn({ status: 'completed' }))
  void ask()
  expect(await approvals.service.pending()).toHaveLength(1)
})

test('an agent that comes back to an approved action by itself is not told to repeat it', async () => {
  const { ask, answer } = launch()
  void ask()
  await answer('hold')
  await answer('allow_once')
  expect(countQueuedTurns(stores.app, THREAD)).toBe(1)
  // Asking again uses the grant and also deletes the queued message, which would otherwise make
  // the agent do the action a second time.
  expect(await ask()).toMatchObject({ decision: 'allow_once' })
  expect(countQueuedTurns(stores.app, THREAD)).toBe(0)
})

test('a launch knows which tasks nobody watches', async () => {
  // Has to be stored before `hydrateApprovalContexts`, which reads the unattended threads from the
  // database.
  setThreadAttended(stores.app, THREAD, false)
  const { approvals, ask, calls } = launch()
  approvals.hydrateApprovalContexts()
  // With nobody watching, the request is held at once instead of waiting for an answer, and a held
  // card raises no notice.
  expect(await ask()).toMatchObject({ decision: 'hold' })
  expect(calls.filter(([name]) => name === 'notices.show')).toEqual([])
})

test('the log takes the daemon’s decisions in its own words', () => {
  const decide = (kind: string, decision: string) =>
    appendDaemonAudit(stores.app, { kind, rung: 1, decision, payload: { threadId: THREAD } })
  // The log's words differ from the daemon's: `tool_call` becomes `mcp_call`, `human` becomes
  // `allow_once` and `held` becomes `refused`. The daemon's kind survives as the subject, and
  // `egress` with `auto` goes through unchanged.
  expect(decide('tool_call', 'human')).toEqual({ seq: 1 })
  decide('tool_call', 'held')
  decide('egress', 'auto')
  expect(stores.app.all('SELECT kind, decision, subject, thread_id FROM audit_log ORDER BY seq')).toEqual([
    { kind: 'mcp_call', decision: 'allow_once', subject: 'tool_call', thread_id: THREAD },
    { kind: 'mcp_call', decision: 'refused', subject: 'tool_call', thread_id: THREAD },
    { kind: 'egress', decision: 'auto', subject: 'egress', thread_id: THREAD },
  ])
})
