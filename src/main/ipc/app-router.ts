import { router } from './procedures.ts'
import { systemRouter } from './system-router.ts'

/** Every procedure the page can call, by its dotted path. */
export const appRouter = router({ system: systemRouter })
