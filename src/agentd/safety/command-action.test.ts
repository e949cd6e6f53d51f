// biome-ignore-all lint/suspicious/noTemplateCurlyInString: they are for the shell
import { expect, test } from 'vitest'
import { classifyShellCommand } from './command-action.ts'

// biome-ignore format: a command a line would make pages of it
test.each([
  ['list', ['ls -la', 'ls', 'ls -la src docs', 'ls *.md', 'tree -L 2 -I node_modules', 'du -sh .', 'df -h', 'pwd']],
  ['list', [
      'find . -name "*.ts" -not -path "./node_modules/*"', 'find src -type f -mtime -7 -size +10k',
      'find . -maxdepth 2 ! -empty -print0',
    ]],
  ['read', [
      'cat notes.txt', 'cat "My notes.txt" résumé.txt', 'cat a\\ b.txt', 'head -n 20 src/a.ts',
      'head -50 *.csv', 'tail -f log',
    ]],
  ['read', [
      'wc -l src/*.ts', 'stat a', 'file -b --mime-type a.bin', 'sort -t, -k2,2nr a.csv', 'sort -u ./*.txt',
      'uniq -c -f 1 a', 'cut -d/ -f1 a',
    ]],
  ['read', [
      'xxd -l 64 a.bin', 'diff -u a b', 'jq -r ".items[] | .name" a.json', "jq '.a' a.json",
      'yq -o json .a a.yaml', 'bat -p --paging=never a.ts',
    ]],
  ['read', [
      'echo "done: $USER"', 'echo $PATH', "printf '%s\\n' a", 'date', 'date -u +%Y-%m-%dT%H:%M:%SZ',
      'date -d yesterday +%F', 'env', 'which node', 'uname -a', '/usr/bin/cat a',
    ]],
  ['read', [
      'git status', 'git status -sb --porcelain=v1', 'git log --oneline -5',
      'git log --graph --all --format="%h %s" -- src/a.ts', 'git diff --stat HEAD~3..HEAD',
      'git diff --cached -U10', 'git show HEAD@{1}:a.ts', 'git blame -L 10,20 a.ts',
      'git rev-parse --show-toplevel', 'git ls-files -o --exclude-standard', 'git describe --tags --always',
    ]],
  ['search', [
      'rg "foo|bar" src', 'rg -n --hidden -g "!dist" -tts "useState$|^\\s+foo" src', 'rg -A3 -B 2 foo', 'rg "|" a',
      'grep -rn "TODO" .', "grep -E 'a{2,3}' a.txt", 'grep -rn --include="*.ts" foo src', 'fd -e ts -t f',
      'ag -l foo', 'git grep -n foo -- "*.ts"',
    ]],
] as const)('%s, unasked: %j', (action, commands) => {
  // The filter keeps the commands that get another action, so a failure lists the misjudged lines
  // of its row together. In "uniq -c -f 1 a" the "c" is a flag, "f" takes the next word, and "a"
  // is left as the one operand allowed. "echo $PATH" puts in a variable, which is accepted from
  // echo alone. Programs such as cat and ls have no entry among the harmless options, so their
  // options are not held against a list. Neither has find, but its arguments are checked against
  // its own expressions, where the "-7" of "-mtime -7" passes as a number.
  expect(commands.filter(command => classifyShellCommand(command) !== action)).toEqual([])
})

/** Each of them would run a program or write a file if it were taken for a read. */
// biome-ignore format: a command a line would make pages of it
test.each([
  ['a program of the workspace', [
      'A=/cat python3 evil.py', 'PATH=. ls', './tools/cat x', 'tools/cat x', '~/bin/ls', '/tmp/cat',
      '../usr/bin/cat x', '/usr/bin/../../ws/cat x', "'./cat' x",
    ]],
  ['a program that runs another', [
      'env sh -c id', 'env -i ./x', 'env A=b', 'command ls', 'exec ls', 'eval ls', '. ./x', 'xargs cat',
      'time ls', 'nohup cat', '! ls', 'python3 -c 1', 'less a', 'man ls', 'constructor -x',
    ]],
  ['quoting that shells read otherwise', ["ls $'\\'' ; evil #'", 'ls $"a"', "ls $'\\x2d'o", "cat 'a", 'cat "a', 'cat a\\', "rg $'--pre=x' a"]],
  ['expansion', [
      'echo $(id)', 'echo "$(id)"', 'echo `id`', 'cat ${IFS}a', "echo ${x:='\\044\\050id\\051'} ${x@P}",
      'sort ${HOME:+-of} a', 'sort -$- a', 'cat $HOME/.aws/config', 'cat "$HOME/a"', 'cat ~root/a',
      'cat ~-/a', 'sort {-o,f} a', 'cat {a,b}', 'sort -{n,of} a', 'echo $((1))', 'echo $[1]',
    ]],
  ['a second command', [
      'ls; id', 'ls && id', 'ls || id', 'ls & id', 'ls | sh', 'ls\nid', 'ls\rid', 'cat a | head', '(ls)',
      '{ ls; }', 'cat <<E\nid\nE', 'cat < a', 'ls > f', 'ls 2>f', 'ls >& f', 'cat <(id)',
    ]],
  ['characters no shell agrees on', [
      'ls\u00a0-la', 'sort a\u00a0-of', 'sort xà-of', 'ls\u2028id', 'ls\u0000id', 'ls \u0008', 'ls\u3000a',
      'ls\u000bid',
    ]],
  ['a pattern that may find an option', [
      'sort *', "sort ''*", 'rg foo *', 'find * -name a', 'find ?delete', 'sort [-]of a', 'git diff *',
      'sort -* a', 'xxd *',
    ]],
  ['options that write', [
      'sort -o f a', 'sort -of a', 'sort -ruof a', 'sort a -o f', 'sort --output=f a', 'sort --outp f a',
      'sort "-of" a', "sort '-o'f a", 'sort \\-of a', 'sort -- a -o f', 'sort -k -of a', 'tree -o f',
      'tree -Lo 2 f', 'tree -R -L 1 -H .', 'yq -i .a=1 f', 'yq -ri .a=1 f', 'yq --inplace .a=1 f',
      "yq -s '.a' f", 'uniq a f', 'uniq -c a f', 'xxd a f', 'xxd -r a f', 'file -C -m x',
      'bat cache --build', 'date -s 1', 'date 01010101',
    ]],
  ['options that run a program', [
      'sort --compress-program=./x a', 'sort --comp ./x a', 'rg --pre ./x a', 'rg --pre=./x a', 'rg -z a',
      'rg --hostname-bin=./x a', 'rg -e -- --pre=./x', 'fd -x id', 'fd -X id', 'fd -Hx id', 'fd --exec id',
      'bat --pager ./x a', 'bat --paging=always a', 'ag --pager=./x a', 'ag --pag ./x a',
      'ack --pager ./x a', 'ack -pager=./x a', 'ripgrep --pre=x a', 'printf -v a[\\$\\(id\\)] x',
    ]],
  ['find that acts', [
      'find . -exec id +', 'find . -execdir id +', 'find . -ok id', 'find . -delete',
      'find . -fprintf f %p', 'find . -fprint f', 'find . -fls f', 'find . "-delete"', 'find . -del\\ete',
      'find . -files0-from f',
    ]],
  ['git that acts', [
      'git', 'git push', 'git branch x', 'git stash', 'git -c core.fsmonitor=./x status',
      'git -C /x status', 'git --exec-path=. log', 'git grep -O./x a', 'git grep -nO./x a',
      'git grep --open-files-in-pager=./x a', 'git grep --open a', 'git diff --output=f',
      'git diff --outp=f', 'git log --output f', 'git blame --output=f a', 'git shortlog --output=f',
      'git diff --ext-diff', 'git log --show-signature', 'git diff -- --output=f',
    ]],
  ['a path inside an option', [
      'grep -f/etc/passwd a', 'grep -rf../x a', 'wc --files0-from=/x/list', 'diff --to-file=~/a b',
      'grep --file=.. a', 'grep --file=src/../../x a', 'grep -f./../x a',
    ]],
] as const)('not a read: %s', (_why, commands) => {
  // Only "unknown" will do: "write" would fail the row as well. The rows end at different checks.
  // "ls | sh" stops in readPlainWords, since no stretch of a word matches the bar. "sort *" is
  // read, but its last word is loose, which a program with listed options may not be given. In
  // "sort -ruof a" the letters r and u are flags, then o is neither a flag nor valued, so the word
  // fails. "uniq -c a f" leaves two operands where one is allowed. "grep -f/etc/passwd a" fails
  // although grep has no list, because paths inside options are judged first.
  expect(commands.filter(command => classifyShellCommand(command) !== 'unknown')).toEqual([])
})

// Programs in the write list are told by name before their arguments are judged, so "sed -n 1p a"
// counts as a write though it only prints. "echo a tee f" gets there another way: echo is a
// reading program, and an argument that is exactly "tee" turns the read into a write. That last
// step is for reads alone, so "rg tee" stays a search. The line must still be plain: "rm -rf
// build; ls" is unknown because of the semicolon, and so is "rm $A" because of the variable.
test('programs that write are told as such', () => {
  for (const command of ['rm -rf build', 'sed -n 1p a', 'tar xf a.tar', 'awk 1 a', 'echo a tee f']) {
    expect(classifyShellCommand(command)).toBe('write')
  }
})
