/*
 * Passes the calls for connected services on to ctx.services.connectors, all of them behind the
 * local guard. The inputs are handed over whole, which is why their schemas are strict: an unknown
 * key is refused instead of travelling on.
 */
import * as z from 'zod'
import { CLOUD_PROVIDER_IDS } from '../../../../shared/connections.ts'
import { localProcedure, router } from '../../procedures.ts'

/**
 * Shared by connecting and disconnecting, so both take the same providers. The list comes from the
 * shared module, and a provider added there is accepted here at once.
 */
const cloudProvider = z.strictObject({ provider: z.enum(CLOUD_PROVIDER_IDS) })

/**
 * The token is trimmed before it is measured: a blank and 19 characters make 20 as typed but 19
 * once trimmed, and are refused.
 */
export const connectorsRouter = router({
  statuses: localProcedure.query(({ ctx }) => ctx.services.connectors.statuses()),
  openMacAutomationSettings: localProcedure.mutation(({ ctx }) =>
    ctx.services.connectors.openMacAutomationSettings(),
  ),
  setGitHubToken: localProcedure
    .input(z.strictObject({ token: z.string().trim().min(20).max(1024) }))
    .mutation(({ ctx, input }) => ctx.services.connectors.setGitHubToken(input)),
  clearGitHub: localProcedure.mutation(({ ctx }) => ctx.services.connectors.clearGitHub()),

  cloud: localProcedure.query(({ ctx }) => ctx.services.connectors.cloud()),
  beginCloudConnect: localProcedure
    .input(cloudProvider)
    .mutation(({ ctx, input }) => ctx.services.connectors.beginCloudConnect(input)),
  disconnectCloud: localProcedure
    .input(cloudProvider)
    .mutation(({ ctx, input }) => ctx.services.connectors.disconnectCloud(input)),
})
