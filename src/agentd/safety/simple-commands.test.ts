/*
 * Feeds whole command lines to simpleCommands and compares just the program names it finds, in
 * order; arguments, redirected files and pipes are not checked here.
 */
import { expect, test } from 'vitest'
import { simpleCommands } from './simple-commands.ts'

// In "timeout 5s nice -n 10 su" both starters, the option and the numbers are skipped, which
// leaves su. "fi" is no starter, so it counts as a program. A shell comes before the programs of
// its "-c" script.
test.each([
  ['ls app/login', ['ls']],
  ["rg 'open|login' src | head", ['rg', 'head']],
  ['A=1 env -i B=2 sudo ls', ['sudo']],
  ['timeout 5s nice -n 10 su', ['su']],
  ['ls\nsudo ls && \\\n su; (at now) & crontab -l', ['ls', 'sudo', 'su', 'at', 'crontab']],
  ['if open a; then ! login; fi', ['open', 'login', 'fi']],
  ['s"u"do ls; \\su', ['sudo', 'su']],
  ['find . -name login -exec open {} \\;', ['find', 'open']],
  ['find . | xargs -I {} open {}', ['find', 'open']],
  [`bash -lc "cd a && sh -c 'open b'"`, ['bash', 'cd', 'sh', 'open']],
  ['echo $(sudo ls)', ['echo', 'sudo']],
  ["cat > a.md <<'END'\nopen the door\n\tEND b\nEND\nsu", ['cat', 'su']],
  ['cat <<A.B && su\nlogin\nA-B', ['cat', 'su']],
  ["echo '<<A'\nsu\nA", ['echo', 'su', 'A']],
  ['cat <<< login; ls 2>&1', ['cat', 'ls']],
  ["# Don't open it\nsu # it's not open\nls", ['su', 'ls']],
  ["ls a#b; echo '\n# c'; su \\ #; at \\;#; su", ['ls', 'echo', 'su', 'at', 'su']],
  ['ls "$(ls " # ")"; su', ['ls', 'su']],
  ['env', ['env']],
  ['', []],
])('%j starts %j', (commandLine, programs) => {
  expect(simpleCommands(commandLine).map(({ program }) => program)).toEqual(programs)
})
