import { expect, test, vi } from 'vitest'
import type { ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { ApprovalDecision } from '../../../shared/tasks/approvals.ts'
import { browserAction } from './browser-arguments.ts'
import { type BrowserMutationCall, MutationGate } from './mutation-gate.ts'

const request = {
  taskId: 'thread',
  tabId: 'tab',
  actor: 'agent',
  action: 'press',
  origin: null,
  targetSummary: 'press a',
} as const

function gateThatHears(decision: string, status: ThreadStatus) {
  const requestBrowserApproval = vi.fn(async () => ({ decision }) as ApprovalDecision)
  const gate = new MutationGate({
    approvalBridge: { requestBrowserApproval },
    threads: { statusOf: () => status },
  })
  const track = <T>(callId: string, args: Record<string, unknown>, perform: () => Promise<T>) =>
    gate.track(
      'thread',
      { turnId: 'turn', callId, action: browserAction(args) } as BrowserMutationCall,
      perform,
    )
  return { track, requestBrowserApproval, authorize: () => gate.authorizeBrowserMutation(request) }
}

test.each([
  ['allow_once', 'running', true],
  ['allow_once', 'interrupting', false],
  ['deny', 'running', false],
  ['hold', 'running', 'hold'],
] as const)('the answer %s while the thread is %s gives %s', async (decision, status, expected) => {
  const { track, authorize } = gateThatHears(decision, status)
  expect(await track('call', { action: 'press', key: 'a' }, authorize)).toBe(expected)
})

test('the card shows the oldest call exactly, and nobody is asked about a call that does not match', async () => {
  const { track, authorize, requestBrowserApproval } = gateThatHears('allow_once', 'running')
  expect(await authorize()).toBe(false)
  expect(await track('click', { action: 'click', ref: 'el_1' }, authorize)).toBe(false)
  await track('first', { action: 'press', key: 'a', modifiers: ['shift', 'hyper'], ref: ' ' }, () =>
    track('second', { action: 'press', key: 'b' }, authorize),
  )
  expect(requestBrowserApproval).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      callId: 'first',
      policyReason: 'Interact with unknown origin: press',
      inputSummary: 'press a\nExact action: {"kind":"press","key":"a","modifiers":["shift"]}',
    }),
  )
})
