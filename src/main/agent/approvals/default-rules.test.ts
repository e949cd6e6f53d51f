/*
 * Checks which actions count as destructive, which offer for the whole task the others get, how
 * deceptive characters are displayed, and what a network fingerprint depends on. The helpers send
 * requests through the real action builders, so the rules judge escaped tokens just as they would
 * for a card. The cases then read the result as one word: destructive, the key of the offer, or
 * null.
 */
import { expect, test } from 'vitest'
import type { CommandApprovalRequest } from '../../../shared/tasks/approvals.ts'
import { fingerprintNetwork } from './action-fingerprints.ts'
import { classifyDestructiveByDefault, offerTaskGrantByDefault } from './default-rules.ts'
import { escapeForDisplay } from './display-token.ts'
import { browserAction, commandAction, connectorAction, describeAction } from './displayed-action.ts'

const from = { threadId: 'thread', turnId: 'turn', callId: 'call', rung: 2, policyReason: '' } as const

/**
 * The cast lets a test give only the fields that commandAction reads. Splitting at single spaces
 * knows no quoting, so operators such as && and ; need spaces around them to become tokens of
 * their own.
 */
function command(line: string, { sandboxed = true, network = false } = {}) {
  return commandAction({
    command: line,
    argvTokens: line.split(' '),
    resolvedPaths: [],
    cwd: '/work',
    sandbox: { sandboxed, networkAllowed: network },
    networkRequested: network,
  } as unknown as CommandApprovalRequest)
}
const connector = (connectorId: string, operation: string, allowTaskGrant = true) =>
  connectorAction({ ...from, connectorId, operation, allowTaskGrant, inputSummary: '{}', shownInput: '{}' })
const browser = (action: string, origin: string, allowTaskGrant = true) =>
  browserAction({ ...from, action, origin, tabId: 'tab', allowTaskGrant, inputSummary: '' })

const SANDBOXED = 'commands:sandboxed'
// In "git push && rm -f a" the -f belongs to the second command, so no push is forced, and the
// removal is sandboxed. "--force-with-lease=main" is not one of the exact flags. The endless
// address has 8 + 120 = 128 characters, over the limit of 120 for a grantable token.
test.each([
  ['a forced push', command('git push --force'), 'destructive'],
  ['a forced push by its path', command('/usr/bin/git push -f'), 'destructive'],
  ['a forced push after other commands', command('cd app && git add . ; git push -f'), 'destructive'],
  ['a plain push before a forced removal', command('git push && rm -f a'), SANDBOXED],
  ['a lease on one branch', command('git push --force-with-lease=main'), SANDBOXED],
  ['a confined removal', command('rm -rf build'), SANDBOXED],
  ['a removal without confinement', command('sudo rm -rf build', { sandboxed: false }), 'destructive'],
  ['a removal by git without confinement', command('git rm a', { sandboxed: false }), 'destructive'],
  ['a job for later', command('/usr/bin/at noon'), 'destructive'],
  ['a program whose name only begins so', command('atlas'), SANDBOXED],
  ['a command that wants the network', command('curl a.example', { network: true }), null],
  ['a command without confinement', command('ls', { sandboxed: false }), null],
  ['a harmless write', connector('notion', 'pages.create'), 'connector:notion:pages.create'],
  ['a write that does not declare it', connector('notion', 'pages.create', false), null],
  ['a message', connector('slack', 'messages.send'), null],
  ['a deletion', connector('drive', 'files.Delete'), 'destructive'],
  ['money anywhere in the name', connector('bank', 'createPayment'), 'destructive'],
  ['a name with a hidden character', connector('notion', 'pages\u200e.create'), null],
  ['a click', browser('click', 'https://a.example'), 'browser:https://a.example:click'],
  ['a click that buys', browser('click', 'https://a.example', false), null],
  ['a click on an unknown page', browser('click', 'unknown origin'), null],
  ['a click on an endless address', browser('click', `https://${'a'.repeat(120)}`), null],
])('%s', (_, action, expected) => {
  // The classification is handed on to the offer, and null stands for an action that is neither
  // destructive nor offered a grant, so each approval covers one action.
  const destructive = classifyDestructiveByDefault(action)
  expect(destructive ? 'destructive' : (offerTaskGrantByDefault(action, destructive)?.key ?? null)).toBe(
    expected,
  )
})

test('a patch that only deletes is destructive', () => {
  // Lines must be removed and none added: 0/3 counts, while 1/3 is an edit and 0/0 changes no
  // lines.
  const diff = (added: number, removed: number) =>
    classifyDestructiveByDefault({
      kind: 'fileChange',
      paths: [],
      diffStat: { added, removed },
      deferredExecutionPaths: [],
      patchPreview: '',
      reversible: true,
    })
  expect([diff(0, 3), diff(1, 3), diff(0, 0)]).toEqual([true, false, false])
})

test('what could deceive the eye is shown', () => {
  expect(escapeForDisplay('a\nb\u202ec\x7f')).toEqual({ text: 'a⟨U+000A⟩b⟨U+202E⟩c⟨U+007F⟩', escaped: true })
  // U+0085 is a control character too, but the range U+0080 to U+009F is exempt from escaping.
  expect(escapeForDisplay('é😀\u0085')).toEqual({ text: 'é😀\u0085', escaped: false })
  // "run echo " and 300 letters make 309 characters, which are cut to 200.
  expect(describeAction(command(`echo ${'x'.repeat(300)}`))).toHaveLength(200)
})

test('a network fingerprint is of the whole address', () => {
  const request = {
    ...from,
    method: 'get',
    host: 'A.Example.',
    punycodeHost: '',
    homoglyphWarning: false,
    requestedUrl: 'https://a.example/?q=1',
    bodyBytes: 0,
  }
  const fingerprint = fingerprintNetwork(request)
  // Case and a trailing dot in the host, and the case of the method, do not change the
  // fingerprint, but one different character in the query does.
  expect(fingerprintNetwork({ ...request, host: 'a.example', method: 'GET' })).toBe(fingerprint)
  expect(fingerprintNetwork({ ...request, requestedUrl: 'https://a.example/?q=2' })).not.toBe(fingerprint)
})
