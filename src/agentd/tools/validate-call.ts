/*
 * Looks up a zod schema by tool name and parses the call's input with it. The outcome is a value,
 * either the parsed input or a message saying what was wrong, so input that does not fit is not
 * thrown. The type of a valid call is derived from the same table, so a new entry extends both.
 */
import type * as z from 'zod'
import { ApplyPatchArgs } from '../editing/patch-tool.ts'
import { CreateArtifactArgs } from './create-artifact.ts'
import { ReportCheckpointArgs } from './mission-checkpoint.ts'
import { ListDirArgs } from './read/list-dir.ts'
import { ReadFileArgs } from './read/read-file.ts'
import { SearchArgs } from './read/search.ts'
import { ShellCommandArgs } from './shell/shell-command.ts'

/** What a tool really accepts. The model is told nearly the same, in a form of its own. */
export const schemas = {
  read_file: ReadFileArgs,
  list_dir: ListDirArgs,
  search: SearchArgs,
  apply_patch: ApplyPatchArgs,
  shell_command: ShellCommandArgs,
  create_artifact: CreateArtifactArgs,
  report_checkpoint: ReportCheckpointArgs,
}
type LocalToolName = keyof typeof schemas

/**
 * Pairs each name with its own input, so that a check of `name` narrows `input` too.
 */
export type LocalToolUse = {
  [Name in LocalToolName]: { name: Name; input: z.infer<(typeof schemas)[Name]> }
}[LocalToolName]

export function validateLocalToolCall(
  name: string,
  input: unknown,
): ({ ok: true } & LocalToolUse) | { ok: false; message: string } {
  // Names such as `constructor` would otherwise be found on the prototype.
  if (!Object.hasOwn(schemas, name)) {
    return { ok: false, message: `Unknown tool "${name}". Nothing was executed.` }
  }
  const { success, data, error } = schemas[name as LocalToolName].safeParse(input)
  // The validator was found by the name, so the two belong together.
  if (success) return { ok: true, name, input: data } as { ok: true } & LocalToolUse
  const [problem] = error.issues
  // Only the first issue is told. A path of `['edits', 0, 'path']` reads ` at edits.0.path`; an
  // empty path, for the input as a whole, adds nothing.
  const where = problem?.path.length ? ` at ${problem.path.join('.')}` : ''
  const what = problem?.message || 'the schema did not match'
  return { ok: false, message: `Invalid input for ${name}${where}: ${what}. Nothing was executed.` }
}
