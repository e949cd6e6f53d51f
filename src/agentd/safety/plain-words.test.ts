/*
 * Feeds random command lines to real shells and compares the words they pass to a program with
 * those that readPlainWords foresaw. Lines it refuses are left out, so the test shows that
 * accepted lines are read rightly, not that enough are accepted.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { readPlainWords } from './plain-words.ts'

const PIECES = [
  ...`a  '"\\$b`,
  '-o',
  ...'={},.*~/#!^\t[]?%@|;&(<`0é',
  ...['\\\\', '$a', "$'", '\\"', '{1}', ':'],
]

/** The same lines in every run, so that a failure can be looked into. */
function* randomLines(count: number): Generator<string> {
  let seed = 7
  const random = (below: number) => {
    // The product stays far below 2 ** 53, so the sequence is exact.
    seed = (seed * 48271) % 2147483647
    return seed % below
  }
  for (let line = 0; line < count; line++) {
    yield Array.from({ length: 1 + random(9) }, () => PIECES[random(PIECES.length)]).join('')
  }
}

test.each([['/bin/sh'], ['/bin/bash'], ['/bin/bash', '--posix']])(
  '%s gives a program exactly the words that were read',
  (shell, ...options) => {
    if (!existsSync(shell)) return
    const read = [...randomLines(20_000)].flatMap(line => {
      const plain = readPlainWords(line)
      // A comment hides words that were read; what a variable holds, only the shell knows.
      return plain && !plain.usesVariables && !/(^|\s)#/.test(line) ? [{ line, words: plain.words }] : []
    })
    // The ":" tells a line without words from one empty word; echo ends each record.
    const script = read.map(({ line }) => `printf '%s\\0' : ${line}\necho`).join('\n')
    // "-f" keeps patterns unexpanded, and a HOME of "~" makes the tilde expand to itself.
    const output = execFileSync(shell, [...options, '-f'], {
      input: script,
      env: { HOME: '~' },
      encoding: 'utf8',
      maxBuffer: 1e9,
    })
    const seen = output.split('\n').slice(0, -1)
    const expected = read.map(({ words }) => [':', ...words.map(({ text }) => text), ''].join('\0'))
    // Without this, refusing nearly everything would pass.
    expect(read.length).toBeGreaterThan(1000)
    const differing = read.flatMap(({ line }, at) =>
      seen[at] === expected[at] ? [] : [{ line, seen: seen[at], expected: expected[at] }],
    )
    expect(differing).toEqual([])
  },
)
