/** The tools that the main process serves. */
export const DYNAMIC_TOOLS = [
  'create_document',
  'create_presentation',
  'create_spreadsheet',
  'browser',
  'request_browser_takeover',
  'connector',
  'memory_commit',
  'list_tasks',
  'read_task',
  'create_task',
  'message_task',
  'wait_task',
  'review_task_changes',
  'commit_task_changes',
  'integrate_task',
  'stop_task',
] as const
export type DynamicToolName = (typeof DYNAMIC_TOOLS)[number]

export const isDynamicTool = (name: string): name is DynamicToolName =>
  DYNAMIC_TOOLS.some(tool => tool === name)

/** No tool or channel may ever bear one of these names. */
export const FORBIDDEN_TOOLS = ['open_file', 'password_autofill'] as const
