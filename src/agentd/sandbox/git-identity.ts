/**
 * A command may not read the person's git settings, which can hold tokens and name programs. Without them, though,
 * `git commit` finds no author, and `git add -A` takes the private files that the person ignores everywhere. So
 * these two things, and nothing else, are copied into settings of the command's own.
 */
import { execFile } from 'node:child_process'
import { closeSync, existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { PathGuard, readOpened } from '../safety/path-guard.ts'
import { deniedPaths, type ProfileInput } from './profile.ts'

const MAX_IGNORE_LIST_BYTES = 1024 * 1024

/** Writes the settings into the command's scratch folder and returns their path. */
export async function copyGitIdentity(policy: ProfileInput): Promise<string> {
  const personal = await readPersonalSettings(policy)
  const settings = join(policy.tmpDir, 'git-identity')
  const ignoreList = join(policy.tmpDir, 'git-ignore')
  const author = ['name', 'email'].flatMap(key => {
    const value = personal.get(`user.${key}`)
    return value ? [`${key} = ${quoted(value)}`] : []
  })
  const lines = ['[user]', ...author, '[core]', `excludesFile = ${quoted(ignoreList)}`, '']
  const ignored = await readIgnoreList(personal.get('core.excludesfile') ?? '~/.config/git/ignore', policy)
  await Promise.all([writeFile(settings, lines.join('\n')), writeFile(ignoreList, ignored)])
  return settings
}

/** Git is asked in the command's folder, since a person can have another identity for some of their repositories. */
async function readPersonalSettings({ homeDir, cwd }: ProfileInput): Promise<Map<string, string>> {
  // On a Mac without the developer tools, starting git opens a dialog that offers to install them.
  if (!['.gitconfig', '.config/git/config'].some(file => existsSync(join(homeDir, file)))) return new Map()
  const args = [
    'config',
    '--show-scope',
    '--null',
    '--get-regexp',
    '^(user\\.(name|email)|core\\.excludesfile)$',
  ]
  const ask = async () =>
    promisify(execFile)('/usr/bin/git', args, { cwd, env: { HOME: homeDir }, timeout: 5000 })
  // Git fails when it finds none of them; the command then goes without.
  const { stdout } = await ask().catch(() => ({ stdout: '' }))
  const entries = stdout.matchAll(/([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g)
  return new Map(
    [...entries].filter(([, scope]) => scope === 'global').map(([, , key = '', value = '']) => [key, value]),
  )
}

/**
 * Where the list or the setting lies in a workspace, an earlier command can have pointed it at any file of the machine,
 * which would then be copied into the sandbox. So the file is opened through the path guard, and is copied only if its
 * real name is that of an ignore list.
 */
async function readIgnoreList(path: string, policy: ProfileInput): Promise<Buffer | string> {
  const guard = new PathGuard({ readableRoots: ['/'], writableRoots: [], readDenylist: deniedPaths(policy) })
  const file = await guard.openRead(path.replace(/^~\//, ''), policy.homeDir).catch(() => undefined)
  if (!file) return ''
  try {
    const isList = /ignore|exclude/i.test(basename(file.path)) && file.size <= MAX_IGNORE_LIST_BYTES
    return isList ? await readOpened(file.handle) : ''
  } finally {
    closeSync(file.handle)
  }
}

const quoted = (value: string): string => `"${value.replaceAll(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`
