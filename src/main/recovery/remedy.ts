/** What is wrong with the machine, when a start fails for a reason that lies outside Orvo and its data. */
export function remedyFor(cause: unknown): string | undefined {
  const { code, message } = (cause ?? {}) as { code?: unknown; message?: unknown }
  switch (code) {
    case 'OTHER_NODE':
    case 'NO_ENGINE':
    case 'NO_DISPLAY':
    case 'PROFILE_BUSY':
      return String(message)
    case 'ERR_DLOPEN_FAILED':
      return `The database library does not load on this machine: ${message}`
    case 'ENOSPC':
    case 'SQLITE_FULL':
    case 'SQLITE_IOERR_SHMSIZE':
      return 'There is no space left on the disk.'
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
    case 'SQLITE_CANTOPEN':
    case 'SQLITE_READONLY':
    case 'SQLITE_READONLY_DIRECTORY':
      return 'The data folder, or a file in it, may not be written to.'
    default:
      return undefined
  }
}
