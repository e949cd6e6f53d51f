/*
 * Turns the path of a request into a real file with its type, or into the reason for refusing it.
 * Checks on the decoded text come first and the disk is touched last, so a refused path is never
 * looked up.
 */
import { realpath, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { mimeFor } from './content-types.ts'

export type Refusal =
  | 'undecodable'
  | 'null-byte'
  | 'traversal'
  | 'absolute-path'
  | 'extension-not-allowed'
  | 'escapes-root'
  | 'not-found'

export type Resolved = { ok: true; file: string; mime: string } | { ok: false; reason: Refusal }

/** Finds the file that a URL's path names. `root` is a real path; nothing outside it is ever found. */
export async function resolveWithinRoot(root: string, rawPath: string): Promise<Resolved> {
  const refuse = (reason: Refusal): Resolved => ({ ok: false, reason })
  // The separator keeps a sibling out: with the root `/a/renderer`, `/a/renderer-old/x.js` does
  // not count as within.
  const within = (file: string) => file === root || file.startsWith(root + sep)

  let path: string
  try {
    path = decodeURIComponent(rawPath)
  } catch {
    return refuse('undecodable')
  }
  if (path.includes('\0')) return refuse('null-byte')
  if (hasTraversal(path)) return refuse('traversal')
  if (!path.startsWith('/') || /^\/(?:\/|[a-z]:)/i.test(path)) return refuse('absolute-path')

  const candidate = join(root, path.endsWith('/') ? `${path}index.html` : path)
  const mime = mimeFor(candidate)
  if (!mime) return refuse('extension-not-allowed')
  if (!within(candidate)) return refuse('escapes-root')
  try {
    // Follows symbolic links, so the place must be checked again; it throws when nothing is there,
    // which becomes `not-found`.
    const file = await realpath(candidate)
    if (!within(file)) return refuse('escapes-root')
    return (await stat(file)).isFile() ? { ok: true, file, mime } : refuse('not-found')
  } catch {
    return refuse('not-found')
  }
}

/**
 * Compares whole segments, so `a..b.js` passes. A backslash is refused because Windows takes it as
 * a separator.
 */
function hasTraversal(path: string): boolean {
  return path.split('/').some(segment => segment === '.' || segment === '..' || segment.includes('\\'))
}
