/*
 * Builds the definitions by which the model learns of the tools that the main process carries out.
 * Each joins a name from DYNAMIC_TOOLS, the description from DYNAMIC_TOOL_SPECS and a JSON schema
 * written here. The list is built once, on load, and dynamicToolDefinitions picks from it what a
 * thread has declared.
 */
import { DYNAMIC_TOOLS, type DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import type { ToolDefinition } from '../../contracts.ts'
import { boolean, choice, integer, type JsonSchema, list, object, string, uuid } from '../json-schema.ts'
import { BROWSER_ACTIONS, DYNAMIC_TOOL_SPECS } from './dynamic-tool-specs.ts'
import { DOCUMENT_SCHEMA, PRESENTATION_SCHEMA, SPREADSHEET_SCHEMA } from './office-definitions.ts'

/**
 * Shared by the tools that need nothing but the task they act on.
 */
const oneTask = object({ task_id: uuid }, ['task_id'])

/**
 * These schemas tell the model what to send; what it does send is checked against the `args` of
 * DYNAMIC_TOOL_SPECS. A field or limit that changes here has to change there as well, or the model
 * is offered something that is then refused. The Record type makes a tool name without a schema a
 * type error.
 */
const INPUT_SCHEMAS: Record<DynamicToolName, JsonSchema> = {
  memory_commit: object(
    {
      summary: string(1, 2000),
      provenance: choice('user_statement', 'agent_inference', 'external'),
    },
    ['summary', 'provenance'],
  ),
  request_browser_takeover: object(
    { reason: choice('login', '2fa', 'captcha', 'payment'), tab_id: string(1) },
    ['reason', 'tab_id'],
  ),
  list_tasks: object(),
  read_task: oneTask,
  create_task: object(
    {
      title: {
        ...string(1, 200),
        description:
          'The specialist\'s short human name, as the task list shows it: "Researcher", "Reviewer" or "Pricing researcher". Not a sentence.',
      },
      instruction: string(1, 200_000),
      workspace_path: string(1, 4096),
      web_enabled: boolean,
      isolate_worktree: boolean,
      base_ref: string(1, 500),
    },
    ['title', 'instruction'],
  ),
  message_task: object({ task_id: uuid, message: string(1, 200_000) }, ['task_id', 'message']),
  wait_task: object({ task_id: uuid, timeout_ms: integer(0, 30_000) }, ['task_id']),
  review_task_changes: oneTask,
  commit_task_changes: object({ task_id: uuid, message: string(1, 20_000) }, ['task_id', 'message']),
  integrate_task: oneTask,
  stop_task: oneTask,
  create_document: DOCUMENT_SCHEMA,
  create_presentation: PRESENTATION_SCHEMA,
  create_spreadsheet: SPREADSHEET_SCHEMA,
  browser: object(
    {
      action: choice(...BROWSER_ACTIONS),
      url: string(0, 4096),
      new_tab: boolean,
      ref: string(0, 200),
      value: string(0, 50_000),
      key: string(0, 100),
      modifiers: list(choice('alt', 'control', 'meta', 'shift'), 0, 4),
      max_chars: integer(1, 100_000),
      max_elements: integer(1, 500),
      wait_ms: integer(0, 30_000),
      wait_text: string(0, 2000),
      wait_state: choice('attached', 'visible'),
      timeout_ms: integer(100, 30_000),
      tab_id: string(0, 200),
    },
    ['action'],
  ),
  connector: object(
    {
      action: choice('list', 'status', 'invoke'),
      connector_id: string(1, 100),
      operation: string(1, 200),
      input: { type: 'object' },
    },
    ['action'],
  ),
}

/**
 * The tools that the main process serves, as the model is offered them.
 * @internal Exported for tests.
 */
export const MANAGER_DEFINITIONS: readonly ToolDefinition[] = DYNAMIC_TOOLS.map(name => ({
  name,
  description: DYNAMIC_TOOL_SPECS[name].description,
  input_schema: INPUT_SCHEMAS[name],
}))

/**
 * The order is that of DYNAMIC_TOOLS, whatever the order of `declared`. A name declared twice
 * yields no second definition, an unknown name is ignored, and an empty list gives no tools.
 */
export function dynamicToolDefinitions(declared: readonly string[]): ToolDefinition[] {
  return MANAGER_DEFINITIONS.filter(({ name }) => declared.includes(name))
}
