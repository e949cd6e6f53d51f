import { localProcedure, router } from '../../procedures.ts'

/** All of the person's local data at once. */
export const dataRouter = router({
  exportAll: localProcedure.mutation(({ ctx }) => ctx.services.data.exportAll()),
  purgePreview: localProcedure.query(({ ctx }) => ctx.services.data.purgePreview()),
  purgeAll: localProcedure.mutation(({ ctx }) => ctx.services.data.purgeAll()),
  pendingRemoteDeletion: localProcedure.query(({ ctx }) => ctx.services.data.pendingRemoteDeletion()),
})
