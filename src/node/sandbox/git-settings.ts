/**
 * A command may not read the person's git settings, which can hold tokens and name programs. Without them, though,
 * `git commit` finds no author, and `git add -A` takes the private files that the person ignores everywhere. So
 * these two things, and nothing else, are copied into settings of the command's own.
 *
 * Our own git also gets the person's filters: without that of git-lfs, it would commit a large file itself in place of
 * the pointer that the repository wants.
 */
import { execFile } from 'node:child_process'
import { closeSync } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { PathGuard, readOpened } from '../path-guard/path-guard.ts'
import { deniedPaths, type ProfileInput } from './policy.ts'

const MAX_FILE_BYTES = 1024 * 1024

/** Those that a repository cannot set. */
const PERSONAL_SCOPES = ['system', 'global']

/** Writes the settings into the scratch folder and returns their path. */
export async function copyGitSettings(policy: ProfileInput): Promise<string> {
  const personal = await readPersonalSettings(policy)
  const file = join(policy.tmpDir, 'git-settings')
  const ignoreList = join(policy.tmpDir, 'git-ignore')
  const copied = [...personal].filter(
    ([key]) => key.startsWith('user.') || (policy.program === 'git' && key.startsWith('filter.')),
  )
  const settings = [...copied, ['core.excludesfile', ignoreList] as const].map(asLines)
  const ignored = await readIgnoreList(personal.get('core.excludesfile') ?? '~/.config/git/ignore', policy)
  await Promise.all([writeFile(file, settings.join('')), writeFile(ignoreList, ignored)])
  return file
}

/** A key is "section.name" or "section.subsection.name", and a subsection may itself hold dots. */
function asLines([key, value]: readonly [string, string]): string {
  const [, section, subsection, name] = /^([^.]*)(?:\.(.*))?\.([^.]*)$/s.exec(key) ?? []
  return `[${section}${subsection === undefined ? '' : ` ${quoted(subsection)}`}]\n\t${name} = ${quoted(value)}\n`
}

let lastRead: { source: string; settings: Map<string, string> } | undefined

/** Starting git would add to the time of every command, so it is asked again only when its files have changed. */
async function readPersonalSettings(policy: ProfileInput): Promise<Map<string, string>> {
  // On a Mac without the developer tools, starting git opens a dialog that offers to install them.
  if (process.platform === 'darwin' && !policy.developerFolder) return new Map()
  const own = ['.gitconfig', '.config/git/config'].map(file => join(policy.homeDir, file))
  const source = (await Promise.all([...own, '/etc/gitconfig'].map(readIfPlainFile))).join('')
  if (source === '') return new Map()
  if (lastRead?.source === source) return lastRead.settings
  const settings = await askGit(policy)
  // What other files are included, and what they hold, is not told by these files.
  if (settings && !/\[include/i.test(source)) lastRead = { source, settings }
  return settings ?? new Map()
}

/** A pipe in a file's place would never open. */
async function readIfPlainFile(path: string): Promise<string> {
  const status = await stat(path).catch(() => undefined)
  return status?.isFile() && status.size <= MAX_FILE_BYTES ? readFile(path, 'utf8').catch(() => '') : ''
}

/** Git is asked in the command's folder, since a person can have another identity for some of their repositories. */
async function askGit({ homeDir, cwd }: ProfileInput): Promise<Map<string, string> | undefined> {
  const args = [
    'config',
    '--show-scope',
    '--null',
    '--get-regexp',
    '^(user\\.(name|email)|core\\.excludesfile|filter\\..*)$',
  ]
  const ask = async () =>
    promisify(execFile)('/usr/bin/git', args, { cwd, env: { HOME: homeDir }, timeout: 5000 })
  // 1 says that none of them is set. After any other failure the command goes without, and the next asks again.
  const { stdout } = await ask().catch(error => ({ stdout: error.code === 1 ? '' : undefined }))
  if (stdout === undefined) return undefined
  const entries = stdout.matchAll(/([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g)
  return new Map(
    [...entries]
      .filter(([, scope = '']) => PERSONAL_SCOPES.includes(scope))
      // A key that stands alone switches something on.
      .map(([, , key = '', value = 'true']) => [key, value]),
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
    const isList = /ignore|exclude/i.test(basename(file.path)) && file.size <= MAX_FILE_BYTES
    return isList ? await readOpened(file.handle) : ''
  } finally {
    closeSync(file.handle)
  }
}

const quoted = (value: string): string => `"${value.replaceAll(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`
