/** The tools that the main process serves for the daemon. Their order is the order in which the model is offered them. */
export const DYNAMIC_TOOLS = [
  'memory_commit',
  'request_browser_takeover',
  'list_tasks',
  'read_task',
  'create_task',
  'message_task',
  'wait_task',
  'review_task_changes',
  'commit_task_changes',
  'integrate_task',
  'stop_task',
  'create_document',
  'create_presentation',
  'create_spreadsheet',
  'browser',
  'connector',
] as const
export type DynamicToolName = (typeof DYNAMIC_TOOLS)[number]

export const isDynamicTool = (name: string): name is DynamicToolName =>
  DYNAMIC_TOOLS.some(tool => tool === name)

/** No tool or channel may ever bear one of these names. */
export const FORBIDDEN_TOOLS = ['open_file', 'password_autofill'] as const
