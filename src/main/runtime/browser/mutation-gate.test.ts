import { expect, test, vi } from 'vitest'
import type { ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { ApprovalDecision } from '../../../shared/tasks/approvals.ts'
import type { BrowserMutation } from '../../browser/index.ts'
import { browserAction } from './browser-arguments.ts'
import { MutationGate } from './mutation-gate.ts'

function gateThatHears(decision: string, status: ThreadStatus) {
  const requestBrowserApproval = vi.fn(async () => ({ decision }) as ApprovalDecision)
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

test.each([
  ['allow_once', 'running', true],
  ['allow_once', 'interrupting', false],
  ['deny', 'running', false],
  ['hold', 'running', 'hold'],
] as const)('the answer %s while the thread is %s gives %s', async (decision, status, expected) => {
  const { noted, authorize } = gateThatHears(decision, status)
  expect(await authorize(noted('call', { action: 'press', key: 'a' }))).toBe(expected)
})

test('the card shows exactly the action that is asked about, also while an earlier one hangs', async () => {
  const { noted, authorize, requestBrowserApproval } = gateThatHears('allow_once', 'running')
  expect(await authorize({ kind: 'press', key: 'a' })).toBe(false)
  noted('hangs', { action: 'press', key: 'b' })
  await authorize(noted('next', { action: 'press', key: 'a', modifiers: ['shift', 'hyper'], ref: ' ' }))
  expect(requestBrowserApproval).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      callId: 'next',
      policyReason: 'Interact with unknown origin: press',
      inputSummary:
        'input — City\nExact action: {"kind":"press","key":"a","target":{"ref":"el_1"},"modifiers":["shift"]}',
    }),
  )
})
