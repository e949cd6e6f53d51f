import type { ExecutionConfig } from '../../shared/threads.ts'
import type { ToolDefinition } from '../model/cache-discipline.ts'

/** The tools that the model is offered with every request of a thread. */
export function toolCatalogue(_config: ExecutionConfig): ToolDefinition[] {
  return []
}
