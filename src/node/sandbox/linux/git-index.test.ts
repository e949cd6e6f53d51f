import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { envFilesInGit } from './git-index.ts'

const addAll = 'git init -q; git add .'

test.each([
  ['are told apart by their whole path', addAll, ['sub/.env']],
  [
    'are found among those whose entry has more flags',
    `${addAll}; git update-index --skip-worktree sub/.env`,
    ['sub/.env'],
  ],
  ['are none before anything was added', 'git init -q', []],
  ['are none where there is no repository', 'true', []],
  // Where the index does not tell, each may be one.
  ['may be any where names are compressed', `${addAll}; git update-index --index-version 4`],
  ['may be any where names lie in a second file', `${addAll}; git update-index --split-index`],
  ['may be any where hashes are longer', 'git init -q --object-format=sha256; git add .'],
  ['may be any in a worktree', 'git init -q --separate-git-dir=other'],
  ['may be any where a pipe takes the place of the index', 'git init -q; mkfifo .git/index'],
  ['may be any where a link does', `${addAll}; mv .git/index .git/a; ln -s a .git/index`],
])('the files that git keeps %s', (_name, commands, kept = ['.env', 'sub/.env']) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-index-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'sub'))
  for (const file of ['sub/.env', 'a']) writeFileSync(join(folder, file), '')
  execFileSync('/bin/sh', ['-c', commands], { cwd: folder })
  const isInGit = envFilesInGit()
  expect(['.env', 'sub/.env'].filter(file => isInGit(join(folder, file)))).toEqual(kept)
})
