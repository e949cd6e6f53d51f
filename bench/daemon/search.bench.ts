import { spawnSync } from 'node:child_process'
import { realpathSync } from 'node:fs'
import { SKIPPED_DIRECTORIES } from '../../src/agentd/tools/read/list-dir.ts'
import { searchTool } from '../../src/agentd/tools/read/search.ts'
import { PathGuard } from '../../src/node/path-guard/path-guard.ts'
import { compare, timed } from '../runner.ts'

// The packages of this repository: thousands of source files that are there on every machine.
const cwd = realpathSync('node_modules')
const PATTERN = 'createServer\\w*Sync'
const policy = {
  readableRoots: [cwd],
  writableRoots: [],
  readDenylist: [],
  writeDenylist: [],
  systemFolders: [],
}
const context = { cwd, policy, guard: new PathGuard(policy) }
const skipped = [...SKIPPED_DIRECTORIES].flatMap(name => ['-g', `!${name}`])

// On a Mac nothing installs it, and a baseline that does not start would take no time.
if (spawnSync('rg', ['--version']).error) throw new Error('The baseline is ripgrep: install it.')
await compare({
  what: 'searching a source tree for a pattern that is not there, against ripgrep on one core',
  ours: () =>
    timed(async () => {
      const { success, text } = await searchTool({ pattern: PATTERN }, context)
      // A search that is refused would take no time.
      if (!success) throw new Error(text)
    }),
  baseline: () => timed(() => spawnSync('rg', ['-j1', '--no-ignore', '--hidden', ...skipped, PATTERN, cwd])),
  target: { times: 10 },
})
