/*
 * Checks how a command line is sorted into paths read and paths written, from its words alone and
 * without touching the disk. Each line goes through simpleCommands and then sortOperands. The
 * tables cover the sorting itself, words that are texts and not paths, and files that must be
 * noticed however the options around them are arranged.
 */
import { expect, test } from 'vitest'
import { simpleCommands } from '../../safety/simple-commands.ts'
import { sortOperands } from './command-operands.ts'

// A word counts as a path if it has a slash or a dot, so "cp a b" yields nothing and "sleep 1.5" a
// read. Redirection targets count without either. After "cd src" relative paths get "src/" in
// front, and a bare "cd" makes that "~".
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
  ['cd src && cat ../a.txt > b; cd && cat ./c /d', ['src/../a.txt', '~/./c', '/d'], ['src/b']],
  ['make 2>&1 >/dev/null', [], []],
  ['make >& /etc/a; make >| /etc/b', [], ['/etc/a', '/etc/b']],
  [`cat "it's /a" 'b\n/c'\n cat /d`, ["it's /a", 'b\n/c', '/d'], []],
])('%s', (command, reads, writes) => {
  expect(sortOperands(simpleCommands(command))).toEqual({ reads, writes })
})

test.each([
  ['rg /login src/', ['src/']],
  ['grep -rnA 3 /x src/', ['src/']],
  ['grep --include /i /x src/', ['src/']],
  ['sed -n "/a/,/b/p" /c', ['/c']],
  ["sed -i '' '/a/d' /c", ['/c']],
  ["awk -F / '/a/ {print}' /c", ['/c']],
  ["rg --files -g '/a/*.ts' src/", ['src/']],
  ['git grep /x -- src/', ['src/']],
  ['git commit -am "/login works" -- /c', ['/c']],
  ['git -C app commit -m "/login works"', []],
  ["perl -pe '/a/' /c; bash -c '/b/c /d'", ['/c', '/d']],
  ["echo '/node_modules' /etc/*", ['/etc/*']],
  ["cut -d / -f 2 /c; sort -t '/' /d; dirname /a/b", ['/c', '/d']],
])('what %s takes for a text is no path', (command, reads) => {
  expect(sortOperands(simpleCommands(command)).reads).toEqual(reads)
})

// In "grep -e -A /etc/passwd", for example, -A is the pattern that -e takes, which leaves the path
// as the file.
test.each([
  'grep x /etc/passwd',
  'grep -f /etc/passwd x',
  'grep -nf /etc/passwd x',
  'grep --file /etc/passwd x',
  'grep -e x /etc/passwd',
  'grep -ie x /etc/passwd',
  'grep -ex /etc/passwd',
  'grep --regexp=x /etc/passwd',
  'grep /etc/passwd -e x',
  'grep -- -x /etc/passwd',
  'grep -- -e /etc/passwd',
  'grep -e -A /etc/passwd',
  'grep x --lab -e /etc/passwd',
  'grep --lab -A x /etc/passwd',
  'grep x --s /etc/passwd',
  'git grep --no-index x /etc/passwd',
  'git diff -m /etc/passwd commit',
  'bash -e /etc/passwd',
  'cd a && cat ../../../../../../../../etc/passwd /etc/passwd',
  'rg --files /etc/passwd',
  'rg --engine --regexp=x /etc/passwd',
  'rg x < /etc/passwd',
  'awk 1 /etc/passwd',
  'awk -f /etc/passwd x',
  'sed -e p /etc/passwd',
  'sed p "/etc/passwd"',
  "ls\ncat '/etc/passwd'",
  'cut -f1 --output-delimiter -d /etc/passwd',
])('%j reads the file outside', command => {
  expect(sortOperands(simpleCommands(command)).reads).toContain('/etc/passwd')
})
