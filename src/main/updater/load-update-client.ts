import type { UpdateClient, Updates } from '../../platform/contract.ts'
import { createLogger } from '../log/index.ts'

const log = createLogger('updater')

/** The client that finds, fetches and installs updates; what it says goes to our log. */
export async function loadUpdateClient(updates: Updates): Promise<UpdateClient> {
  const client = await updates.client()
  client.log = (level, message) => {
    if (level === 'error') log.error('updater.library', undefined, { message })
    else log[level]('updater.library', { message })
  }
  return client
}
