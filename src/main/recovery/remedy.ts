/** What is missing when a start fails for a reason that the person can mend themselves. */
export function remedyFor(cause: unknown): string | undefined {
  const { code, message } = (cause ?? {}) as { code?: unknown; message?: unknown }
  switch (code) {
    case 'NO_ENGINE':
    case 'NO_DISPLAY':
    case 'PROFILE_BUSY':
      return String(message)
    case 'ENOSPC':
    case 'SQLITE_FULL':
    case 'SQLITE_IOERR_SHMSIZE':
      return 'There is no space left on the disk.'
    default:
      return undefined
  }
}
