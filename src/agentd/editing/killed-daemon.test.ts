/*
 * Kills a process that keeps patching and undoing the same files, at a random moment, and then
 * lets a new journal recover in the test's own process. Every round checks twice: before recovery
 * each file that is there must be whole, and after it all files together must be of one version.
 * The rounds share one workspace and one journal folder, so each daemon starts from what the last
 * recovery left.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { build } from 'esbuild'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ChangeJournal } from './change-journal.ts'

/** For a long run: KILLS=2000 npx vitest run killed-daemon */
const KILLS = Number(process.env.KILLS ?? 8)

/** Patches the files from one version to the other and takes that back, until it is killed. */
const EDITOR = `
  import { ChangeJournal } from ${JSON.stringify(join(import.meta.dirname, 'change-journal.ts'))}
  process.once('disconnect', () => process.exit())
  process.once('message', async ({ folder, workspace, changes }) => {
    const journal = new ChangeJournal(folder)
    const bytes = text => text === null ? null : Buffer.from(text)
    const patch = changes.map(([path, before, after]) =>
      ({ path, before: bytes(before), after: bytes(after), mode: 0o600 }))
    for (;;) {
      const started = performance.now()
      const { changeSetId } = await journal.commit(workspace, 'turn', 'call', patch)
      const { ok, message } = await journal.undo(changeSetId, workspace)
      if (!ok) throw new Error(message)
      process.send(performance.now() - started)
    }
  })`

type Files = Record<string, string>

/**
 * The two versions share 21 names and have one of their own each, so a patch covers 23 files: 21
 * rewritten, one deleted and one created. That is more than the journal writes at once.
 */
const version = (name: 'old' | 'new'): Files => ({
  'large.txt': `${name}\n`.repeat(50_000),
  [`only-${name}.txt`]: name,
  ...Object.fromEntries(Array.from({ length: 20 }, (_, at) => [`${at}.txt`, `${name} ${at}`])),
})
const OLD = version('old')
const NEW = version('new')

let base: string
let workspace: string
let folder: string
beforeEach(() => {
  // The journal compares paths with the resolved workspace, so a temporary folder reached through
  // a link would make every target count as outside.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-killed-')))
  workspace = join(base, 'workspace')
  folder = join(base, 'journal')
  mkdirSync(workspace)
})
afterEach(() => rmSync(base, { recursive: true, force: true }))

function filesNow(): Files {
  // A killed write leaves its own unfinished file beside the target.
  const names = readdirSync(workspace).filter(name => !name.startsWith('.orvo-'))
  return Object.fromEntries(names.map(name => [name, readFileSync(join(workspace, name), 'utf8')]))
}

test(`${KILLS} daemons killed while they edit leave no file in between`, {
  timeout: KILLS * 30_000,
}, async () => {
  const editor = join(base, 'editor.mjs')
  await build({
    stdin: { contents: EDITOR, resolveDir: import.meta.dirname },
    outfile: editor,
    bundle: true,
    platform: 'node',
    format: 'esm',
  })
  for (const [name, text] of Object.entries(OLD)) writeFileSync(join(workspace, name), text)
  let [from, to] = [OLD, NEW]
  let torn = 0
  // On until one kill has come in the middle of an edit: without that the test proves nothing.
  for (let kill = 0; kill < KILLS || torn === 0; kill++) {
    const daemon = fork(editor)
    // Listening starts before the kill, so the exit cannot be missed.
    const ended = once(daemon, 'exit')
    const names = [...new Set([...Object.keys(from), ...Object.keys(to)])]
    const changes = names.map(name => [join(workspace, name), from[name] ?? null, to[name] ?? null])
    daemon.send({ folder, workspace, changes })
    // Some time in the next round, however long a round takes on this machine.
    const [roundMs] = await Promise.race([once(daemon, 'message'), ended])
    await sleep(Math.random() * roundMs)
    daemon.kill('SIGKILL')
    expect((await ended)[1]).toBe('SIGKILL')

    const left = filesNow()
    // Old and new files may be mixed at this point, but none may hold part of a text. A missing
    // file goes unnoticed until the comparison after recovery.
    const broken = Object.entries(left).filter(([name, text]) => text !== OLD[name] && text !== NEW[name])
    expect(broken).toEqual([])

    // A new journal knows only what is on the disk, as after a restart. It counts the change sets
    // it had to finish, so a kill between two edits adds nothing.
    torn += await new ChangeJournal(folder).recoverIncomplete()
    const whole = filesNow()
    expect([OLD, NEW]).toContainEqual(whole)
    // A kill between commit and undo leaves the new version in place. The next patch must then run
    // the other way, since a commit refuses files that differ from its earlier version.
    if (isDeepStrictEqual(whole, to)) [from, to] = [to, from]
  }
})
