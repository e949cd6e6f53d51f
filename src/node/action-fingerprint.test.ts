/*
 * Pins the fingerprint to one exact digest, then checks which differences between actions change
 * it and which do not.
 */
import { expect, test } from 'vitest'
import { canonicalActionFingerprint } from './action-fingerprint.ts'

const action = {
  tool: 'shell_command',
  argvTokens: ['cat', '/ws/é\n'],
  cwd: '/ws/sub/../',
  actionText: 'cat é',
  readPaths: ['/ws/b', '/ws/a'],
}

test('the fingerprint is a format: both processes and stored approvals rely on every byte', () => {
  expect(canonicalActionFingerprint(action)).toBe(
    'fe6c98f7ae832c86859c378574d2040f0ebc974c7ab65757aedbef2071f61f77',
  )
})

test('it changes with the action, not with the order in which paths were found', () => {
  const same = canonicalActionFingerprint(action)
  // Both forms give one record: '/ws/sub/../' resolves to '/ws', and the read paths are sorted
  // before hashing.
  expect(canonicalActionFingerprint({ ...action, readPaths: ['/ws/a', '/ws/b'], cwd: '/ws' })).toBe(same)
  // Arguments are not sorted, so swapping them makes another action.
  for (const change of [{ argvTokens: ['/ws/é\n', 'cat'] }, { networkRequested: true }, { actionText: '' }]) {
    expect(canonicalActionFingerprint({ ...action, ...change })).not.toBe(same)
  }
})
