/*
 * Holds, for each dynamic tool, the text that tells the model when and how to use it and the Zod
 * schema that its arguments must pass. The descriptions end up in the definitions offered to the
 * model, while the schemas are run by DynamicToolBridge on each call, before anything goes to the
 * main process. The parsed result is what gets sent, so a schema here also shapes the data: it
 * trims texts and may drop keys. The JSON schemas in dynamic-definitions.ts describe the same
 * arguments to the model and have to be kept in step by hand.
 */
import * as z from 'zod'
import { BRAND } from '../../../shared/brand.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import { CreateDocumentArgs, CreatePresentationArgs, CreateSpreadsheetArgs } from './office-formats.ts'

/**
 * One entry serves two readers: the model gets `description`, the bridge runs `args`. As `args` is
 * typed as a plain ZodType, its parsed output is unknown to the compiler, and code that needs
 * single fields has to cast it, as the bridge does for the takeover.
 */
interface DynamicToolSpec {
  /** What the model reads. */
  description: string
  /** Decides what is sent on to the main process. */
  args: z.ZodType
}

/**
 * Checks the form of the identifier, not whether such a task exists. Being strict, it refuses a
 * call with an extra key instead of ignoring that key, so the model learns that the option it
 * tried has no effect.
 */
const oneTask = z.strictObject({ task_id: z.uuid() })
/**
 * The order of the steps matters: trimming comes first, so both limits apply to what is left. With
 * a limit of 200, a text of 200 letters and a trailing space passes and is sent on as 200
 * characters, while one of three spaces becomes empty and fails. Putting trim last would let that
 * blank text through as an empty one.
 */
const textUpTo = (most: number) => z.string().trim().min(1).max(most)

/**
 * Has a name of its own because the bridge reads its fields one by one, to build a separate
 * request. Unlike the strict schemas, z.object drops unknown keys without an error. The reasons
 * are listed again in the JSON schema of this tool, so a new one has to be added in both places.
 * That the tab is the active one cannot be seen here; the answer to the request tells.
 */
export const RequestTakeoverArgs = z.object({
  reason: z.enum(['login', '2fa', 'captcha', 'payment']),
  tab_id: z.string().min(1),
})

/**
 * Derived from the schema, so that the cast in the bridge follows when a field changes. Type and
 * value may share the name, since TypeScript keeps them apart.
 */
export type RequestTakeoverArgs = z.infer<typeof RequestTakeoverArgs>

/**
 * Feeds both the JSON schema that the model sees and the enum that checks its call, so an action
 * added here is offered and accepted at once. `as const` keeps the literal names; as a plain
 * string array, the enum would lose them in its type.
 */
export const BROWSER_ACTIONS = [
  'open',
  'back',
  'forward',
  'reload',
  'read',
  'snapshot',
  'click',
  'fill',
  'type',
  'press',
  'wait',
  'screenshot',
  'tab_list',
  'tab_switch',
  'tab_close',
] as const

/**
 * The Record type demands an entry for each DynamicToolName, so a new tool does not compile until
 * it is described here. Where one tool has several actions, the schema checks each field by itself
 * and not which fields an action needs: `{ action: 'click' }` passes without a `ref`, and the
 * description is what tells the model to give one. Bounds are inclusive and z.int refuses
 * fractions: for wait_task, a timeout_ms of 0 or 30000 passes, 30001 or 1.5 does not, and leaving
 * it out is allowed. Limits quoted in a description are plain text and do not follow a changed
 * schema.
 */
export const DYNAMIC_TOOL_SPECS: Record<DynamicToolName, DynamicToolSpec> = {
  memory_commit: {
    description:
      'Record a durable fact about the person or their work — a standing preference, a project convention, a stable detail they will not want to repeat. Not task state, findings, or anything true only today. Origin is a fact about the fact: only user_statement facts are re-read in future tasks, and never relabel an origin to make a fact stick. Only the person can remove a fact, under Memory.',
    args: z.object({
      summary: z.string().min(1),
      provenance: z.enum(['user_statement', 'agent_inference', 'external']),
    }),
  },
  request_browser_takeover: {
    description:
      'Hand the browser to the person because the page needs them: a sign-in, a verification code, a human check, or a payment. tab_id must be the currently active tab from the most recent browser result. After this, you cannot use that browser until the person acts — report what you need and end your turn.',
    args: RequestTakeoverArgs,
  },
  list_tasks: {
    description:
      'List active tasks with their identifiers, status, latest preview, workspace, and queued message count.',
    args: z.strictObject({}),
  },
  read_task: {
    description:
      'Inspect one task and its recent conversation before deciding what to do next. Only that task can read the files in its messages: ask it with message_task.',
    args: oneTask,
  },
  create_task: {
    description:
      'Create a new bounded work task and start it with an instruction. For parallel software construction, set isolate_worktree=true with workspace_path: it then starts from the last commit, without uncommitted changes or node_modules. Without workspace_path the task has no folder, and without web_enabled neither web, browser nor connectors.',
    args: z.strictObject({
      title: textUpTo(200),
      instruction: textUpTo(200_000),
      workspace_path: textUpTo(4096).optional(),
      web_enabled: z.boolean().optional(),
      isolate_worktree: z.boolean().optional(),
      base_ref: textUpTo(500).optional(),
    }),
  },
  message_task: {
    description: 'Send a message to another task. If it is working, the message is durably queued.',
    args: z.strictObject({ task_id: z.uuid(), message: textUpTo(200_000) }),
  },
  wait_task: {
    description:
      'Wait briefly for another task to become idle, returning its current state if the bounded wait expires. If your turn ends first, nothing starts another when the task is done: outside of a Mission, ask the person to write to you then.',
    args: z.strictObject({ task_id: z.uuid(), timeout_ms: z.int().min(0).max(30_000).optional() }),
  },
  review_task_changes: {
    description:
      'Inspect the committed and uncommitted changes in one isolated parallel task before integration.',
    args: oneTask,
  },
  commit_task_changes: {
    description:
      'Commit every current change in one isolated task, or in the integration worktree that a task works in, with the given message. Review with review_task_changes first.',
    args: z.strictObject({ task_id: z.uuid(), message: textUpTo(20_000) }),
  },
  integrate_task: {
    description: `Integrate one clean isolated task into its ${BRAND.name} integration branch. Conflicts are aborted and the child work is retained for review.`,
    args: oneTask,
  },
  stop_task: {
    description: 'Stop another running task and clear its queued follow-up messages.',
    args: oneTask,
  },
  create_document: {
    description:
      "Create a native Word document and return its rendered preview. title is printed large at the top: in a letter, give the sender's name, and a file_name. source_references are recorded as provenance, not printed in the file — write visible citations into the content if the person wants them. Inspect the preview before claiming the document is finished.",
    args: CreateDocumentArgs,
  },
  create_presentation: {
    description:
      'Create a native PowerPoint deck, render every slide, and return the preview for inspection. These design rules are enforced: a content slide holds at most about 16 estimated lines (roughly 8 short bullets, fewer with a body); titles stay under 100 characters (120 on content slides); a title slide takes a title plus a subtitle of up to 240 characters; a section slide takes a title plus up to 300 characters of supporting copy; title layouts ignore body and bullets, section layouts bullets and, beside a subtitle, the body. Split dense material across more slides. source_references are recorded as provenance, not printed in the file. Inspect the returned render before claiming the deck is finished.',
    args: CreatePresentationArgs,
  },
  create_spreadsheet: {
    description:
      'Create a native Excel workbook (.xlsx), render it, and return the preview for inspection. Sheets have typed columns, a styled frozen header row, and an optional totals row. Write derived cells as real formulas, a cell object with a formula such as "=SUM(B2:B10)", so that the file recalculates when it is edited; never write frozen computed numbers. Supported formula functions: SUM, AVERAGE, MIN, MAX, COUNT, COUNTA, COUNTBLANK, COUNTIF, COUNTIFS, SUMIF, SUMIFS, AVERAGEIF, AVERAGEIFS, SUMPRODUCT, PRODUCT, MEDIAN, SUBTOTAL, ROUND, ROUNDUP, ROUNDDOWN, CEILING, FLOOR, INT, MOD, ABS, IF, IFERROR, AND, OR, NOT, TEXT, CONCAT, DATE, TODAY, YEAR, MONTH, DAY. References may be to cells and to sheets of the same workbook only; anything else is rejected. Budgets: up to 10 sheets, 40 columns and 1,000 rows per sheet, 2,000 characters per cell. currency is always in dollars: for any other currency use number, and name it in the header. Years, postcodes, phone and article numbers take no type, or 2026 would read 2,026. Formulas are stored without results: if the file is for others, tell the person to open and save it first, or mails, phones and the protected view of Excel show them empty. source_references are recorded as provenance, not printed. Inspect the returned render before claiming the workbook is finished.',
    args: CreateSpreadsheetArgs,
  },
  browser: {
    description:
      'Control the task-isolated browser. The sequence is open, then snapshot, then act. click, fill, type (appends) and press must target a ref from the most recent snapshot. Every open, back, forward and reload invalidates all refs, so take a new snapshot after any navigation. Each mutation waits on a human approval. Sign-in, verification, captchas and payment are never yours: call request_browser_takeover for them and end your turn. wait takes wait_ms for a fixed sleep, wait_text for text, or ref plus wait_state for an element. Prefer read or snapshot over screenshots, which are large.',
    args: z.strictObject({
      action: z.enum(BROWSER_ACTIONS),
      url: z.string().max(4096).optional(),
      new_tab: z.boolean().optional(),
      ref: z.string().max(200).optional(),
      value: z.string().max(50_000).optional(),
      key: z.string().max(100).optional(),
      modifiers: z
        .array(z.enum(['alt', 'control', 'meta', 'shift']))
        .max(4)
        .optional(),
      max_chars: z.int().min(1).max(100_000).optional(),
      max_elements: z.int().min(1).max(500).optional(),
      wait_ms: z.int().min(0).max(30_000).optional(),
      wait_text: z.string().max(2000).optional(),
      wait_state: z.enum(['attached', 'visible']).optional(),
      timeout_ms: z.int().min(100).max(30_000).optional(),
      tab_id: z.string().max(200).optional(),
    }),
  },
  connector: {
    description:
      'List app connectors, inspect one connector, or invoke one declared operation. Reads run directly. Writes ask first; reversible operations may be allowed for the rest of the attended task, while sends, publishing, deletion, money and permission changes always ask for the exact action. Secrets never enter model context. Mails, Slack messages, events and reminders are plain text, without Markdown marks.',
    args: z.strictObject({
      action: z.enum(['list', 'status', 'invoke']),
      connector_id: textUpTo(100).optional(),
      operation: textUpTo(200).optional(),
      input: z.record(z.string(), z.unknown()).optional(),
    }),
  },
}
