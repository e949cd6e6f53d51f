/*
 * Lists, previews, picks, opens and exports the files of a conversation through
 * ctx.services.artifacts, all behind the local guard. Ids are checked for their form here; whether
 * such an artifact exists is left to the service.
 */
import * as z from 'zod'
import { Id } from '../../input-schemas.ts'
import { localProcedure, router } from '../../procedures.ts'

const ofTask = z.object({ conversationId: Id })
/**
 * Keeps the conversation's id beside the artifact's own, so the service is told which conversation
 * the artifact is asked for in.
 */
const artifact = ofTask.extend({ artifactId: Id })

/**
 * list takes an empty object and nothing else: leaving the input out is refused, and so is an
 * unknown key such as limit. The other schemas drop unknown keys without complaint.
 */
export const artifactsRouter = router({
  list: localProcedure
    .input(z.strictObject({}))
    .query(({ ctx, input }) => ctx.services.artifacts.list(input)),
  pickAttachments: localProcedure
    .input(ofTask)
    .mutation(({ ctx, input }) => ctx.services.artifacts.pickAttachments(input)),
  preview: localProcedure.input(artifact).query(({ ctx, input }) => ctx.services.artifacts.preview(input)),
  reveal: localProcedure.input(artifact).mutation(({ ctx, input }) => ctx.services.artifacts.reveal(input)),
  // Starts a program outside the sandbox: only the person may, and the service refuses what would itself run.
  open: localProcedure.input(artifact).mutation(({ ctx, input }) => ctx.services.artifacts.open(input)),
  export: localProcedure.input(artifact).mutation(({ ctx, input }) => ctx.services.artifacts.export(input)),
  pages: localProcedure.input(artifact).query(({ ctx, input }) => ctx.services.artifacts.pages(input)),
})
