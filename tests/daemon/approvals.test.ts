/*
 * Joins the daemon, the approvals of the main process and a database, and plays the person who
 * decides. The daemon's request becomes a pending card, the answer to it lets the turn go on or
 * ends it, and what the commands wrote to done.txt shows which actions ran. One task goes through
 * allowing, denying, holding and a relaunch, and the audit log has to tell the same story in
 * order.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { DesktopNotifier } from '../../src/main/agent/desktop-notifier.ts'
import { startTestTask, testDatabases } from '../../src/main/db/databases.fixture.ts'
import { deleteQueuedTurn, peekQueuedTurn, verifyChain } from '../../src/main/db/index.ts'
import { Approvals } from '../../src/main/runtime/approvals/approvals.ts'
import { appendDaemonAudit } from '../../src/main/runtime/daemon/daemon-audit.ts'
import { TaskEvents } from '../../src/main/runtime/threads/task-events.ts'
import { fakePlatform } from '../../src/platform/fake.ts'
import { DEFAULT_SETTINGS } from '../../src/shared/settings/default-settings.ts'
import type { ApprovalResponse } from '../../src/shared/tasks/approvals.ts'
import { call, say, startScriptedHost } from '../harness/scripted-host.ts'

/** The daemon, the approvals of the main process, and us as the person. */
async function start() {
  const db = testDatabases()
  // Every launch uses the same database, so whatever a new instance knows of earlier cards comes
  // from there.
  const launch = () =>
    new Approvals({
      db: db.app,
      notifier: new DesktopNotifier({
        notices: fakePlatform().notices,
        window: () => undefined,
        preferences: () => DEFAULT_SETTINGS.notifications,
      }),
      // Every thread maps to the one task that startTestTask creates below.
      conversationForThread: () => 'task',
      events: new TaskEvents(),
      log: () => {},
    })
  // The handlers read this variable at each call, so after a relaunch the daemon's requests reach
  // the new instance.
  let approvals = launch()
  const host = await startScriptedHost({
    handlers: {
      'audit/append': entry => appendDaemonAudit(db.app, entry),
      'item/commandExecution/requestApproval': request => approvals.bridge.requestCommandApproval(request),
      'item/fileChange/requestApproval': request => approvals.bridge.requestFileChangeApproval(request),
    },
  })
  onTestFinished(host.end)
  host.client.on('turn/completed', ({ turn }) => approvals.endTurn(turn))
  const threadId = await host.startThread()
  startTestTask(db, 'task', 1, { threadId })
  const pending = () => approvals.service.pending()
  return {
    db: db.app,
    host,
    threadId,
    pending,
    /** Waits for a card and answers it as soon as it takes every answer. */
    async answer(decision: ApprovalResponse['decision']) {
      // With exactly one card pending, there is no doubt which one is answered.
      await expect.poll(pending).toHaveLength(1)
      const [card] = await pending()
      if (!card) throw new Error('The card is gone.')
      const { requestId, fingerprint, acceptDecisionsAfter } = card
      // By the clock that the card is judged by, a timer can end a millisecond early.
      await sleep(acceptDecisionsAfter - Date.now() + 1)
      return approvals.service.respond({ requestId, fingerprint, decision })
    },
    async relaunch() {
      await host.restart()
      approvals = launch()
      approvals.hydrateApprovalContexts()
    },
  }
}

test('an action runs when the person allows it, also much later, and then exactly once', async () => {
  const { db, host, threadId, pending, answer, relaunch } = await start()
  const file = join(host.workspace, 'done.txt')
  writeFileSync(file, '')
  const done = () => readFileSync(file, 'utf8')
  const patch = '*** Begin Patch\n*** Update File: done.txt\n@@\n+patched\n*** End Patch'
  const act = () => call('shell_command', { cmd: 'echo ran >> done.txt' })

  host.model([call('apply_patch', { patch })], [act()], [say('Done.')])
  const allowed = await host.startTurn(threadId, 'Do it.')
  // The patch asks first, and the command's card comes only after the patch was allowed, so the
  // loop answers them one after the other.
  for (const _ of ['patch', 'command']) expect(await answer('allow_once')).toMatchObject({ accepted: true })
  expect(await host.ended(allowed)).toMatchObject({ status: 'completed' })
  expect(done()).toBe('patched\nran\n')

  for (const [decision, endCause] of [
    ['deny', 'approval_declined'],
    ['hold', 'approval_held'],
  ] as const) {
    // One reply is enough, because either decision ends the turn before the model is asked again.
    host.model([act()])
    const turn = await host.startTurn(threadId, 'Again.')
    await answer(decision)
    expect(await host.ended(turn)).toMatchObject({ endCause })
  }
  expect(done()).toBe('patched\nran\n')

  await relaunch()
  // The denied action is settled, so only the held one is still pending after the relaunch.
  expect(await pending()).toMatchObject([{ held: true, action: { kind: 'command' } }])
  expect(await answer('allow_once')).toMatchObject({ accepted: true })
  // The turn that asked is long over, so a late approval queues a message for the thread instead.
  // The test takes it from the queue and starts a turn with its parts itself.
  const message = peekQueuedTurn(db, threadId)
  expect(message?.parts).toMatchObject([{ origin: 'approval_approved' }])
  deleteQueuedTurn(db, message?.id ?? '')

  // Both replies hold the same command. The first uses up the late approval and runs without a new
  // card, and the second has to ask again and is denied. The file therefore gains one more "ran",
  // not two.
  host.model([act()], [act()])
  const resumed = await host.startTurn(threadId, '', { input: message?.parts ?? [] })
  await answer('deny')
  expect(await host.ended(resumed)).toMatchObject({ endCause: 'approval_declined' })
  expect(done()).toBe('patched\nran\nran\n')

  // The first four are the patch, the command, the denial and the hold. Then come the late
  // approval, its use by the one run it allowed, and the last denial.
  const decisions = db.all("SELECT decision FROM audit_log WHERE kind = 'approval' ORDER BY seq")
  expect(decisions.map(({ decision }) => decision)).toEqual([
    ...['allow_once', 'allow_once', 'deny', 'hold'],
    ...['allow_once', 'consumed', 'deny'],
  ])
  expect(await verifyChain(db)).toMatchObject({ ok: true })
})
