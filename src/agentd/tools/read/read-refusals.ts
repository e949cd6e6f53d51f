import { resolve } from 'node:path'
import { PathGuardError } from '../../../node/path-guard/path-guard.ts'
import { BRAND } from '../../../shared/brand.ts'
import type { ToolResult } from '../../contracts.ts'

export const denialText = (reason: string, path: string): string =>
  `Access to ${resolve(path)} is refused: ${reason}. This is a hard limit and cannot be granted for this run.`

/** What the model reads when a file or folder could not be opened; the path is as the model gave it. */
export function failure(error: unknown, path: string): ToolResult {
  return { success: false, text: whyUnread(error, path), paths: [path] }
}

/**
 * macOS has a code of its own for Documents, Desktop and Downloads, which it withholds until the person allows them.
 */
const WAY_OUT: Record<string, string> =
  process.platform === 'darwin'
    ? {
        EPERM: ` The person can allow it in System Settings, under Privacy & Security, Files and Folders, for the program that they start ${BRAND.name} from.`,
      }
    : {}

function whyUnread(error: unknown, path: string): string {
  if (error instanceof PathGuardError) {
    return error.code === 'not_a_regular_file'
      ? `${path} is not a regular file. A folder is shown by list_dir.`
      : denialText(error.message, error.path)
  }
  const { code, message } = error as NodeJS.ErrnoException
  switch (code) {
    case 'ENOENT':
    case 'ENOTDIR':
      return `${path} does not exist.`
    case 'EACCES':
    case 'EPERM':
      return `${path} is there, but the system does not let ${BRAND.name} read it.${WAY_OUT[code] ?? ''}`
    default:
      return `Could not read ${path}: ${message}`
  }
}
