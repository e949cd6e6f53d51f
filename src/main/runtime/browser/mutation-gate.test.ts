/*
 * Checks how `MutationGate` turns an approval answer into a verdict on a browser mutation.
 * `gateThatHears` fixes the answer and the thread's status; `noted` registers an action under a
 * call id and returns that same object for `authorize`, the order that the browser tool keeps too.
 */
import { expect, test, vi } from 'vitest'
import type { ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { ApprovalDecision } from '../../../shared/tasks/approvals.ts'
import type { BrowserMutation } from '../../browser/index.ts'
import { browserAction } from './browser-arguments.ts'
import { MutationGate } from './mutation-gate.ts'

function gateThatHears(answer: ApprovalDecision, status: ThreadStatus) {
  const requestBrowserApproval = vi.fn(async () => answer)
  const gate = new MutationGate({
    approvalBridge: { requestBrowserApproval },
    threads: { statusOf: () => status },
  })
  const noted = (callId: string, args: Record<string, unknown>) => {
    const action = browserAction(args) as BrowserMutation
    gate.note(action, { turnId: 'turn', callId })
    return action
  }
  const authorize = (action: BrowserMutation) =>
    gate.authorizeBrowserMutation({
      taskId: 'thread',
      tabId: 'tab',
      actor: 'agent',
      action,
      target: { ref: 'el_1' },
      origin: null,
      targetSummary: 'input — City',
      allowTaskGrant: true,
    })
  return { noted, authorize, requestBrowserApproval }
}

// A denial by the person gives a plain `false`, while one with a reason passes the reason on as a
// refusal. An approval no longer counts once the thread is being interrupted.
test.each([
  [{ decision: 'allow_once' }, 'running', true],
  [{ decision: 'allow_once' }, 'interrupting', { refusal: 'The task was stopped.' }],
  [{ decision: 'deny', source: 'person' }, 'running', false],
  [{ decision: 'deny', reason: 'Too many approvals.' }, 'running', { refusal: 'Too many approvals.' }],
  [{ decision: 'hold' }, 'running', 'hold'],
] as const)('the answer %o while the thread is %s gives %o', async (answer, status, expected) => {
  const { noted, authorize } = gateThatHears(answer, status)
  expect(await authorize(noted('call', { action: 'press', key: 'a' }))).toEqual(expected)
})

test('the card shows exactly the action that is asked about, also while an earlier one hangs', async () => {
  const { noted, authorize, requestBrowserApproval } = gateThatHears({ decision: 'allow_once' }, 'running')
  // An action that was not noted is refused without asking the person; the single bridge call
  // expected below proves it.
  expect(await authorize({ kind: 'press', key: 'a' })).toBe(false)
  // Noted but never authorized, so it stays open while the next action is asked about and must not
  // be mistaken for it.
  noted('hangs', { action: 'press', key: 'b' })
  await authorize(noted('next', { action: 'press', key: 'a', modifiers: ['shift', 'hyper'], ref: ' ' }))
  // The request carries the call id of the action in question. The card shows the target given to
  // `authorize`, `el_1`, and not the blank ref from the arguments; `hyper` is gone because
  // `browserAction` filtered it, and the null origin reads as "unknown origin".
  expect(requestBrowserApproval).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      callId: 'next',
      policyReason: 'Interact with unknown origin: press',
      inputSummary:
        'input — City\nExact action: {"kind":"press","key":"a","target":{"ref":"el_1"},"modifiers":["shift"]}',
    }),
  )
})
