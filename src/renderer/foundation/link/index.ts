export { getBridge, hasBridge } from './bridge.ts'
export { mutatePath, ProcedureClientError, queryPath, subscribePath } from './calls.ts'
export { followPath } from './follow-path.ts'
export { invalidateTaskLists, invalidateTasks, procedureQuery, queryClient } from './query-cache.ts'
