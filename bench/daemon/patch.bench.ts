/*
 * Times one patch over 100 small files, with its commit to the journal, against writing and
 * syncing the same files one by one. Both sides share the files and `round`, so two patches must
 * not follow each other without a baseline between them. A patch takes the files from `Round 0` to
 * `Round 1` but leaves `round` at 0; the baseline then raises it to 1 and writes that, and the
 * next patch finds the line it expects.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ChangeJournal } from '../../src/agentd/editing/change-journal.ts'
import { applyPatchTool } from '../../src/agentd/editing/patch-tool.ts'
import { PathGuard } from '../../src/node/path-guard/path-guard.ts'
import { compare, timed } from '../runner.ts'

/**
 * On a Mac the temporary folder lies behind a symbolic link. Resolving it first gives the guard's
 * root and the patched paths the same spelling.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-bench-')))
const cwd = join(base, 'workspace')
mkdirSync(cwd)
const journal = new ChangeJournal(join(base, 'journal'))
const guard = new PathGuard({ writableRoots: [cwd], readDenylist: [] })

const names = Array.from({ length: 100 }, (_, at) => `file-${at}.txt`)
const paths = names.map(name => join(cwd, name))
const lines = Array.from({ length: 100 }, (_, at) => `Line ${at} of a file like any other, some 60 letters.`)
const text = (round: number) => [`Round ${round}`, ...lines, ''].join('\n')

async function writeBare(round: number): Promise<void> {
  for (const path of paths) {
    const file = await open(path, 'w')
    await file.writeFile(text(round))
    // Without this the baseline could end while the text is still in the system's memory.
    await file.sync()
    await file.close()
  }
}

const patch = (round: number) =>
  [
    '*** Begin Patch',
    ...names.flatMap(name => [`*** Update File: ${name}`, `-Round ${round}`, `+Round ${round + 1}`]),
    '*** End Patch',
  ].join('\n')

let round = 0
await writeBare(round)
await compare({
  what: 'a patch over 100 files, against writing and flushing them',
  async ours() {
    const started = performance.now()
    const { changeSetId, text } = await applyPatchTool(patch(round), paths, { cwd, guard }, changes =>
      journal.commit(cwd, 'turn', 'call', changes),
    )
    if (!changeSetId) throw new Error(text)
    return performance.now() - started
  },
  baseline: () => timed(() => writeBare(++round)),
  target: { times: 3 },
})
rmSync(base, { recursive: true, force: true })
