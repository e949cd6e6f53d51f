/*
 * Judges paths against real folders and links in a temporary home that is made afresh for each
 * test. Most tests take a context from toolContext and let its guard resolve a path; some then
 * pass the resolved path and the same policy to classifyCall, so both judgements rest on one set
 * of roots.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmdirSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fallbackExecutionConfig } from '../threads/execution-config.ts'
import { classifyCall } from './classifier.ts'
import { toolContext } from './tool-context.ts'

let home: string
beforeEach(() => {
  // The temporary folder can itself lie behind a link. Paths are compared with their links
  // resolved, so an unresolved home would fall outside its own roots.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-home-')))
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

function contextOf(workspaceRoot: string | null) {
  const config = fallbackExecutionConfig('/', '/')
  const roots = workspaceRoot ? [workspaceRoot] : []
  const sandbox = { ...config.sandbox, readableRoots: roots, writableRoots: roots }
  return toolContext({ config: { ...config, workspaceRoot, sandbox } })
}

test('with the home folder as workspace, keys stay out of reach, also behind a link', async () => {
  mkdirSync(join(home, 'dotfiles/ssh'), { recursive: true })
  // The target is relative to the link's own folder, so the keys really lie in dotfiles/ssh and
  // must be denied under that name too.
  symlinkSync('dotfiles/ssh', join(home, '.ssh'))
  const { cwd, guard, policy } = await contextOf(home)
  for (const path of ['.ssh/authorized_keys', 'dotfiles/ssh/config', '.aws/config', '.config/git/config']) {
    const verdict = await guard.validate(path, cwd, 'write')
    expect(verdict).toMatchObject({ ok: false, code: 'read_denied' })
    const call = { argvTokens: [path], cwd, readPaths: [verdict.path], policy }
    expect(classifyCall({ tool: 'read_file', ...call }).rung).toBe(3)
  }
})

test('a workspace that becomes a link is not followed, even in the middle of a call', async () => {
  const workspace = join(home, 'work')
  mkdirSync(workspace)
  const { cwd, guard } = await contextOf(workspace)
  // The context already exists, and its roots stay as they were. The link now leads to the home
  // folder, so a.txt resolves to a place beside the old root, not in it.
  rmdirSync(workspace)
  symlinkSync('.', workspace)
  expect(await guard.validate('a.txt', cwd, 'read')).toMatchObject({ code: 'outside_readable_roots' })
  await expect(contextOf(workspace)).rejects.toThrow(`The folder ${workspace} was replaced`)
})

test("a task that was given our own program's folder can only read there", async () => {
  const { cwd, guard } = await contextOf(resolve(import.meta.dirname, '../../..'))
  expect(await guard.validate('README.md', cwd, 'read')).toMatchObject({ ok: true })
  expect(await guard.validate('dist/main/index.js', cwd, 'write')).toMatchObject({ code: 'write_denied' })
})

// The folder is resolved against home, so an empty one means home itself. A system folder counts
// only if it lies inside the opened root: home contains its Library, which gives rung 2, while a
// project on /Volumes/Disk lies within /Volumes and gives 0.
test.each([
  ['', 'Library/Notes/a.txt', 2],
  ['', 'Documents/Library/a.txt', 0],
  ['Library/Mobile Documents/Work at home', 'a.txt', 0],
  ['/', 'Volumes/Disk/a.txt', 2],
  ['/Volumes/Disk/project', 'Library/a.txt', 0],
])('with %j opened, reading %j is on rung %i', async (folder, path, rung) => {
  const { cwd, guard, policy } = await contextOf(resolve(home, folder))
  const verdict = await guard.validate(path, cwd, 'read')
  const call = { argvTokens: [path], cwd, readPaths: [verdict.path], policy }
  expect(classifyCall({ tool: 'read_file', ...call }).rung).toBe(rung)
})

test('a task without a folder has no tools to give a context to', async () => {
  await expect(contextOf(null)).rejects.toThrow('No workspace is attached.')
})
