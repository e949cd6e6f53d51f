import { setTimeout as sleep } from 'node:timers/promises'

const RETRY_MS = 20

/**
 * While a navigation commits, the old document is no longer active and the new one not yet. The engine refuses most
 * commands of the Page domain for that moment, which on a busy machine lasts for seconds. This sends a command again
 * until the page takes it. The retries end with the page: its session then fails with CLOSED.
 */
export async function retryAfterCommit<T>(send: () => Promise<T>): Promise<T> {
  while (true) {
    try {
      return await send()
    } catch (error) {
      if ((error as Error).message !== 'Not attached to an active page') throw error
      await sleep(RETRY_MS)
    }
  }
}
