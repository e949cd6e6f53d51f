/*
 * Declares the local tools as the model sees them: a name, instructions and a JSON Schema for the
 * arguments. Nothing here runs a tool or checks a call. The schemas rule out unknown arguments and
 * name the required ones, while the descriptions carry what a schema cannot say, such as when the
 * person is asked first. LOCAL_TOOL_DEFINITIONS gathers the tools for a task with a folder;
 * report_checkpoint is not among them. Some limits are repeated where the tool checks its
 * arguments, as with the depth of 1 to 4 for list_dir, and have to change together.
 */
import type { ToolDefinition } from '../contracts.ts'
import { boolean, choice, integer, list, object, string } from './json-schema.ts'

/**
 * As a constant of its own it can be offered without the folder tools, and the list at the end
 * holds the same object, so a change here reaches both. The content may have 10 × 1024 × 1024 =
 * 10,485,760 characters; maxLength counts characters, so the same text can take more bytes in
 * UTF-8. Content may be empty, as a minimum of 0 puts no minLength in the schema, but the name may
 * not.
 */
export const CREATE_ARTIFACT_TOOL: ToolDefinition = {
  name: 'create_artifact',
  description:
    'Create a durable local artifact that is attached to this task. Never use it for arbitrary file-system writes. Choose markdown for briefs, plans, reports, notes, research and other long-form writing, and text only where plain-text compatibility is specifically useful. The app normalises the file-name extension from the chosen format. Deliver a chart with format "html" and inline SVG: scripts, iframes, remote images and external style sheets are stripped, so the drawing must be inline SVG with inline CSS, and it renders as a static picture.',
  input_schema: object(
    {
      name: string(1, 255),
      format: choice('markdown', 'text', 'csv', 'json', 'mermaid', 'html'),
      content: string(0, 10 * 1024 * 1024),
      source_references: list(
        object({ title: string(0, 500), url: string(0, 4096) }, ['title', 'url']),
        0,
        50,
      ),
    },
    ['name', 'format', 'content'],
  ),
}

/**
 * Shared by accomplished, remaining and evidence: up to 20 entries of 1 to 500 characters, so at
 * most 10,000 characters for each field. All three are required, yet a list may be empty, so a
 * finished Mission sends remaining as [] and does not leave it out. The question is not required
 * by the schema, whatever the status; only the description ties it to needs_user and blocked.
 */
const claims = list(string(1, 500), 0, 20)

/** Only a mission's turns are offered it. */
export const REPORT_CHECKPOINT_TOOL: ToolDefinition = {
  name: 'report_checkpoint',
  description:
    'Report where the Mission stands. Call it exactly once, as the last thing in a turn, before you stop. "complete" means that the whole Mission is finished and nothing further is needed; it ends the Mission, so it is not for a good stopping point. "continue" means that real work remains for another bounded turn; list that work in remaining. "needs_user" means that only the person can unblock the work; put the question in question. "blocked" means that something outside your control stopped the work; say what in question. In evidence, give file paths, artifact names or action references, never prose claims.',
  input_schema: object(
    {
      status: choice('complete', 'continue', 'needs_user', 'blocked'),
      accomplished: claims,
      remaining: claims,
      evidence: claims,
      question: string(0, 2000),
    },
    ['status', 'accomplished', 'remaining', 'evidence'],
  ),
}

/** What a task with a folder is offered. */
export const LOCAL_TOOL_DEFINITIONS: readonly ToolDefinition[] = [
  {
    name: 'read_file',
    description: 'Read a bounded UTF-8 line range from a file inside the selected workspace.',
    input_schema: object({ path: string(1), offset: integer(1), limit: integer(1, 5000) }, ['path']),
  },
  {
    name: 'list_dir',
    description: 'List files and folders inside the selected workspace without following symlinks.',
    input_schema: object({ path: string(1), depth: integer(1, 4), include_hidden: boolean }, ['path']),
  },
  {
    name: 'search',
    description: 'Search text files inside the selected workspace using a regular expression.',
    input_schema: object(
      {
        pattern: string(1),
        path: string(),
        glob: string(),
        case_insensitive: boolean,
        context_lines: integer(0, 10),
        max_results: integer(1, 500),
      },
      ['pattern'],
    ),
  },
  {
    name: 'apply_patch',
    description:
      'Apply a text patch in the workspace, from the line *** Begin Patch to *** End Patch. Each file has one section, headed *** Add File: path (new, in an existing folder), *** Update File: path or *** Delete File: path. All lines of an added file start with +. Each change to another begins with a bare @@ line, and its lines with -, + or, where they stay, a blank. Its old lines must occur only once in the file; without any, it goes to the top.',
    input_schema: object({ patch: string(1) }, ['patch']),
  },
  {
    name: 'shell_command',
    description:
      'Run one sandboxed command in the workspace. It has network only if sandbox_permissions includes network and the person approves. One plain command that only reads (ls, cat, grep, find, git diff) runs at once; with pipes, &&, redirections, sed or awk the person is asked first. It must end by itself (npm test may watch files instead) and within 2 minutes: for an installation, a build or all tests, set timeout_ms to 600000. Temporary files go to $TMPDIR, not /tmp, and last for one command. git finds no repository whose data lies outside, as in a folder above: make a new one only when asked.',
    input_schema: object(
      {
        cmd: string(1),
        workdir: string(),
        timeout_ms: integer(1000, 600_000),
        login: boolean,
        justification: string(),
        sandbox_permissions: {
          type: 'array',
          items: choice('read-workspace', 'write-workspace', 'network'),
          uniqueItems: true,
        },
      },
      ['cmd'],
    ),
  },
  CREATE_ARTIFACT_TOOL,
]
