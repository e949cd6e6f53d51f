/*
 * Pins down how a command line is cut into words and operators, with nothing expanded, and how
 * paths among such tokens are then made absolute against a working folder and a stubbed home
 * folder.
 */
import { expect, test, vi } from 'vitest'
import { normalizeArgv, tokenizeCommand } from './command-tokens.ts'

test.each([
  ['cat  a\tb', ['cat', 'a', 'b']],
  ['a\\ b', ['a b']],
  [`'a'"b"`, ['ab']],
  ['""', ['']],
  ['"abc', ['abc']],
  ['a\\', ['a\\']],
  [`"a\\nb" 'a\\nb'`, ['anb', 'a\\nb']],
  ['a>>b', ['a', '>>', 'b']],
  ['cat <<E', ['cat', '<', '<', 'E']],
  [
    'ls 2>&1||(b;c)&&d|e&',
    ['ls', '2', '>', '&', '1', '||', '(', 'b', ';', 'c', ')', '&&', 'd', '|', 'e', '&'],
  ],
  ['echo $HOME * #x', ['echo', '$HOME', '*', '#x']],
])('%j is cut into words and operators', (command, tokens) => {
  expect(tokenizeCommand(command)).toEqual(tokens)
})

test('paths among the tokens become absolute, the rest stays', () => {
  vi.stubEnv('HOME', '/home/p')
  const tokens = [
    '~',
    '~/notes.txt',
    './a/../b',
    '../c',
    '/x/../y',
    '-o/x',
    'a.txt',
    ' "a/b" ',
    '~q/x',
    'http://h/a',
  ]
  // Blanks and outer quotes go before the path is resolved, so ' "a/b" ' ends as "/ws/a/b".
  // "/x/../y" is absolute already and keeps its dots.
  expect(normalizeArgv(tokens, '/ws')).toEqual([
    '/home/p',
    '/home/p/notes.txt',
    '/ws/b',
    '/c',
    '/x/../y',
    '-o/x',
    'a.txt',
    '/ws/a/b',
    '/ws/~q/x',
    '/ws/http:/h/a',
  ])
  vi.unstubAllEnvs()
})
