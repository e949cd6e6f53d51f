import { expect, test } from 'vitest'
import { tokenizeCommand } from '../../safety/command-tokens.ts'
import { sortOperands } from './command-operands.ts'

test.each([
  ['cat a.txt > b.txt', ['a.txt'], ['b.txt']],
  ['cat a.txt >> log', ['a.txt'], ['log']],
  ['sort < in.txt', ['in.txt'], []],
  ['cp src/a.txt dst/', ['src/a.txt'], ['dst/']],
  ['rsync -a src/ backup/', ['src/'], ['backup/']],
  ['/bin/cp ./a ./b ./c', ['./a', './b'], ['./c']],
  ['mv only.txt', [], ['only.txt']],
  ['rm -rf build/ dist/', [], ['build/', 'dist/']],
  ['cp a b', [], []],
  ['sleep 1.5', ['1.5'], []],
  ['grep x a.txt a.txt | tee b.txt && touch c.txt; cat d.txt', ['a.txt', 'd.txt'], ['b.txt', 'c.txt']],
  ['make 2>&1', [], []],
])('%s', (command, reads, writes) => {
  expect(sortOperands(tokenizeCommand(command))).toEqual({ reads, writes })
})
