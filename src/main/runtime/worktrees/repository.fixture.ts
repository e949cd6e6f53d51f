import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Git as the person would run it, but without their settings. */
export const git = (folder: string, ...args: string[]): string =>
  execFileSync('git', ['-c', 'user.name=Person', '-c', 'user.email=person@example.com', ...args], {
    cwd: folder,
    env: { PATH: process.env.PATH, GIT_CONFIG_NOSYSTEM: '1' },
    encoding: 'utf8',
    stdio: 'pipe',
  }).trim()

/** Makes a repository with one commit of these files, and returns its folder. */
export function makeRepository(folder: string, files: Record<string, string>): string {
  mkdirSync(folder, { recursive: true })
  git(folder, 'init', '--initial-branch=main')
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  git(folder, 'add', '--all')
  git(folder, 'commit', '-m', 'Begin')
  return folder
}
