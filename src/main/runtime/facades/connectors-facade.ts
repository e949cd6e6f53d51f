import { TRPCError } from '@trpc/server'
import type { Outside } from '../../../platform/contract.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { LoadConnectors } from '../../connectors/index.ts'
import type { ConnectorsService } from '../../ipc/services.ts'
import { withReason } from '../../ipc/with-reason.ts'

/** That they are signed out, or that the service is down, is for the person to know. */
const withServiceReason = <T>(work: () => Promise<T>) => withReason('BAD_GATEWAY', work)

/** What the connections screen can see and do. No token and no consent address ever goes to the page. */
export function connectorsFacade(
  load: LoadConnectors,
  outside: Pick<Outside, 'openUrl' | 'openAutomationSettings'>,
): ConnectorsService {
  return {
    statuses: async () => (await load()).registry.statuses(),
    async openMacAutomationSettings() {
      await withReason('BAD_REQUEST', () => outside.openAutomationSettings())
      return { opened: true }
    },
    async setGitHubToken({ token }) {
      const { registry, githubToken, cloud } = await load()
      const verdict = await githubToken.set(token)
      if ('refusal' in verdict) throw new TRPCError({ code: 'BAD_REQUEST', message: verdict.refusal })
      // The agent would go on with the connected account.
      const disconnect = async () => (await cloud.connection('github')) && cloud.disconnect('github')
      if (cloud.available)
        await disconnect().catch(cause => {
          const message = `The token was stored, but a connected account may still be used instead: ${errMessage(cause)}`
          throw new TRPCError({ code: 'BAD_GATEWAY', message, cause })
        })
      return { status: await registry.status('github'), account: verdict.account }
    },
    async clearGitHub() {
      const { registry, githubToken } = await load()
      await githubToken.clear()
      return registry.status('github')
    },
    cloud: async () => (await load()).cloud.summary(),
    async beginCloudConnect({ provider }) {
      const { cloud } = await load()
      await outside.openUrl(await withServiceReason(() => cloud.beginConnect(provider)))
      return { opened: true }
    },
    async disconnectCloud({ provider }) {
      const { registry, cloud } = await load()
      await withServiceReason(() => cloud.disconnect(provider))
      return registry.status(provider)
    },
  }
}
