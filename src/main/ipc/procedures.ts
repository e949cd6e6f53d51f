import { initTRPC } from '@trpc/server'
import type { ProcedureError } from '../../shared/procedure-messages.ts'
import type { SystemService } from '../../shared/services.ts'

/** What every procedure is called with. The services grow as their owners arrive. */
export interface ProcedureContext {
  readonly senderFrameUrl: string
  readonly services: ProcedureServices
}
export interface ProcedureServices {
  readonly system: Pick<SystemService, 'info' | 'runtimeHealth' | 'onRuntimeHealth' | 'retryRuntime'>
}

const HIDDEN_FAILURE = 'Something went wrong on this device. The details are in the local log.'

const trpc = initTRPC.context<ProcedureContext>().create({
  /** A failure nobody meant for the person may hold paths or keys: its own text stays in the log. */
  errorFormatter: ({ shape, path }): ProcedureError => {
    const { code, httpStatus } = shape.data
    return {
      message: code === 'INTERNAL_SERVER_ERROR' ? HIDDEN_FAILURE : shape.message,
      code: shape.code,
      data: { code, httpStatus, ...(path && { path }), telemetryErrorId: 'unreported' },
    }
  },
})

export const { router, procedure: publicProcedure } = trpc
