/**
 * A repository's settings can name programs that git runs whenever it reads, writes or merges a file. A command of
 * the agent may have written those settings, and our git runs outside the sandbox. Git has no switch for all such
 * programs, so each one is looked up and overridden by name. The person's own settings (global and system) stay in
 * force.
 */

import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { type Git, type GitSetting, gitIn } from './run-git.ts'

/** The settings that lead to a program, each with a value that leads to none but git's own. */
const HARMLESS_VALUES: [key: RegExp, value: string][] = [
  [/^filter\..*\.(clean|smudge|process)$/s, ''],
  [/^filter\..*\.required$/s, 'false'],
  [/^diff\..*\.textconv$/s, 'cat'],
  [/^diff\.(.*\.command|external)$/s, 'true'],
  [/^hook\..*\.command$/s, 'true'],
  [/^merge\..*\.driver$/s, 'git merge-file %A %O %B'],
]

const REPOSITORY_SCOPES = ['local', 'worktree']
const MAX_LISTING_BYTES = 256 * 1024 * 1024

export async function guardedGit(folder: string): Promise<Git> {
  return gitIn(folder, await overridesFor(folder, new Set()))
}

/** Git looks for changes in submodules too, under their own settings. */
async function overridesFor(folder: string, seen: Set<string>): Promise<GitSetting[]> {
  const real = await realpath(folder)
  if (seen.has(real)) return []
  seen.add(real)
  const git = gitIn(real)
  const [own, submodules] = await Promise.all([programOverrides(git), submodulePaths(git)])
  const checkedOut = submodules.map(path => join(real, path)).filter(path => existsSync(join(path, '.git')))
  const nested = await Promise.all(checkedOut.map(path => overridesFor(path, seen)))
  return [...own, ...nested.flat()]
}

async function programOverrides(git: Git): Promise<GitSetting[]> {
  const { stdout } = await git(['config', '--list', '--show-scope', '-z'])
  const personal = new Map<string, string>()
  const overrides: GitSetting[] = []
  // The person's own settings are listed first.
  for (const [, scope = '', key = '', value = ''] of stdout.matchAll(/([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g)) {
    const harmless = HARMLESS_VALUES.find(([pattern]) => pattern.test(key))?.[1]
    if (harmless === undefined) continue
    if (REPOSITORY_SCOPES.includes(scope)) overrides.push([readable(key), personal.get(key) ?? harmless])
    else personal.set(key, value)
  }
  return overrides
}

/** Those of the index and those of the head: a review starts from the head. */
async function submodulePaths(git: Git): Promise<string[]> {
  const listings = await Promise.all([
    git(['ls-files', '--stage', '-z'], { maxOutputBytes: MAX_LISTING_BYTES }),
    git(['ls-tree', '-r', '-d', '-z', 'HEAD'], { maxOutputBytes: MAX_LISTING_BYTES, accept: [0, 128] }),
  ])
  return listings
    .flatMap(({ stdout }) => stdout.split('\0'))
    .filter(entry => entry.startsWith('160000 '))
    .map(entry => readable(entry.slice(entry.indexOf('\t') + 1)))
}

/** A name that is not UTF-8 has lost bytes on its way here, and an override under what is left would miss it. */
function readable(name: string): string {
  if (name.includes('\ufffd'))
    throw new Error('The repository has a setting or a submodule whose name is not valid text.')
  return name
}
