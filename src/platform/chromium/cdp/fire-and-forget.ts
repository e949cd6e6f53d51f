import type { PlatformError } from '../../contract.ts'
import { log } from '../../log.ts'

/** For commands whose caller does not wait. They fail when their page has closed or moved on, which leaves nothing to do. */
export function fireAndForget(command: Promise<unknown>): void {
  command.catch((error: PlatformError) => {
    if (error.code !== 'CLOSED') log('debug', 'platform.command_failed', { error })
  })
}
