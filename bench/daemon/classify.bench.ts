/*
 * Times a command text on its way through the tokenizer, the normalizer, the action classifier and
 * the final classification, which gets the results of the earlier ones and a fixed policy. The
 * baseline only hashes the same texts. Both sides go through the same loop, so its own cost falls
 * on both alike.
 */
import { hash } from 'node:crypto'
import { classifyCall } from '../../src/agentd/safety/classifier.ts'
import { classifyShellCommand } from '../../src/agentd/safety/command-action.ts'
import { normalizeArgv, tokenizeCommand } from '../../src/agentd/safety/command-tokens.ts'
import { compare, timed } from '../runner.ts'

const COMMANDS = [
  'ls -la',
  'git log --oneline --graph -20 -- src/agentd',
  'rg -n "useState|useMemo" -g "*.tsx" src',
  'find . -name "*.test.ts" -not -path "./node_modules/*"',
  "sed -i 's/old name/new name/g' src/a.ts src/b.ts && npm test -- --reporter=dot",
  'cat notes/2026/plan.md notes/2026/budget.csv',
]
const COUNT = 100_000
const policy = {
  readableRoots: ['/home/p/work'],
  writableRoots: ['/home/p/work'],
  readDenylist: ['/home/p/.ssh'],
  writeDenylist: ['/home/p/orvo'],
  systemFolders: [],
}

const eachCommand = (take: (command: string) => unknown) =>
  timed(() => {
    // The commands take turns: at 7 the index is 7 % 6 = 1, the `git log`. As 100,000 is 6 ×
    // 16,666 + 4, the first four run once more than the last two.
    for (let at = 0; at < COUNT; at++) take(COMMANDS[at % COMMANDS.length] ?? '')
  })

await compare({
  what: 'classifying 100,000 commands, against hashing their texts',
  ours: () =>
    eachCommand(command => {
      const cwd = '/home/p/work'
      const argvTokens = normalizeArgv(tokenizeCommand(command), cwd)
      const commandAction = classifyShellCommand(command)
      const readPaths = [`${cwd}/a`]
      classifyCall({ tool: 'shell_command', command, commandAction, argvTokens, cwd, readPaths, policy })
    }),
  baseline: () => eachCommand(command => hash('sha256', command)),
  target: { ms: 2000 },
})
