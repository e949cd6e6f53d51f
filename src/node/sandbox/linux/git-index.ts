import { closeSync, fstatSync, lstatSync, openSync, readSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { SAFE_READ_FLAGS } from '../../path-guard/path-guard.ts'

/**
 * What is read for one command, while the whole daemon waits: a hostile folder can hold hundreds of indexes, or thousands
 * of folders one inside the other.
 */
const MAX_BYTES = 64 * 1024 * 1024
const MAX_FOLDERS = 2000

type IsInGit = (path: string) => boolean

/**
 * Tells whether git may keep a `.env` file, by the nearest index. Git itself is not asked, since it runs programs that
 * a repository's settings name. Where that index does not tell, the answer is yes.
 */
export function envFilesInGit(): IsInGit {
  const nearest = new Map<string, IsInGit>()
  let bytesLeft = MAX_BYTES
  let foldersLeft = MAX_FOLDERS
  const indexIn = (folder: string): IsInGit | undefined => {
    try {
      const index = readIndex(folder, bytesLeft)
      bytesLeft -= index.length
      const names = envFilesOf(index)
      return path => names.has(relative(folder, path))
    } catch (error) {
      // Where there is none, the next folder above may have one.
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : () => true
    }
  }
  const nearestTo = (folder: string): IsInGit => {
    const known = nearest.get(folder)
    if (known) return known
    if (--foldersLeft < 0) return () => true
    const isInGit = indexIn(folder) ?? (folder === '/' ? () => false : nearestTo(dirname(folder)))
    nearest.set(folder, isInGit)
    return isInGit
  }
  return path => nearestTo(dirname(path))(path)
}

function readIndex(folder: string, maxBytes: number): Buffer {
  const repository = join(folder, '.git')
  if (!lstatSync(Buffer.from(repository, 'latin1')).isDirectory()) {
    throw new Error('The index of a worktree or submodule lies elsewhere.')
  }
  const file = openSync(Buffer.from(join(repository, 'index'), 'latin1'), SAFE_READ_FLAGS)
  try {
    const status = fstatSync(file)
    if (!status.isFile() || status.size > maxBytes) throw new Error('This is no index, or too large a one.')
    const index = Buffer.alloc(status.size)
    readSync(file, index)
    return index
  } finally {
    closeSync(file)
  }
}

/** An entry is 62 bytes, of which the last two are flags, its name, and up to eight zero bytes. */
function envFilesOf(index: Buffer): ReadonlySet<string> {
  if (![2, 3].includes(index.readUInt32BE(4))) throw new Error('Later versions compress the names.')
  const found = new Set<string>()
  let at = 12
  let next = index.indexOf('.env')
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    const flags = index.readUInt16BE(at + 60)
    const start = at + (flags & HAS_MORE_FLAGS ? 64 : 62)
    const end = start + (flags & NAME_LENGTH)
    if (index[end] !== 0) throw new Error('Entries with longer hashes are laid out in another way.')
    if (next !== -1 && next < end) {
      found.add(index.toString('latin1', start, end))
      next = index.indexOf('.env', end)
    }
    at += (end - at + 8) & ~7
  }
  if (index.includes('link\0\0', at)) throw new Error('Other names lie in a second file.')
  return found
}

const HAS_MORE_FLAGS = 0x4000
const NAME_LENGTH = 0xfff
