/*
 * Times the launch of a trivial command through the sandbox against the same command in a plain
 * shell. The target is a difference in milliseconds, not a ratio, since the bare command takes so
 * little time itself. The registry and the sandbox's user data share one temporary folder, removed
 * after the last run.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { spawnSandboxed } from '../../src/agentd/sandbox/spawn.ts'
import { ProcessGroupRegistry } from '../../src/node/process-groups.ts'
import { compare, timed } from '../runner.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const registry = new ProcessGroupRegistry(folder)
// All files of the workspace are searched for credentials first, which takes some 3 ms for each thousand.
const workspace = resolve('src')

const confined = () =>
  spawnSandboxed(
    {
      threadId: 'bench',
      command: 'true',
      cwd: workspace,
      writableRoots: [workspace],
      readOnly: false,
      readDenylist: [],
      writeDenylist: [],
      execDenylist: [],
      userDataDir: folder,
      timeoutMs: 10_000,
      login: false,
      allowUnrestrictedNetwork: false,
    },
    registry,
  )

// Runs once outside the measurement, so that what only a first launch costs does not count.
await confined()
await compare({
  what: 'a confined command that does nothing, against a bare one',
  ours: () => timed(confined),
  baseline: () => timed(() => once(spawn('/bin/sh', ['-c', 'true']), 'close')),
  target: { msMore: 60 },
  rounds: 25,
})
rmSync(folder, { recursive: true, force: true })
