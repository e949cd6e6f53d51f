import type { DiffStat } from '../../shared/daemon/thread-items.ts'
import type { ToolContext } from '../safety/tool-context.ts'
import { type PatchOperation, PatchParseError, parsePatch } from './patch-grammar.ts'
import { diffStatOf, renderPreview } from './patch-preview.ts'

export type PatchContext = Pick<ToolContext, 'cwd' | 'guard'>

/** What a patch would do, before any file is read. */
export interface PatchPlan {
  ops: PatchOperation[]
  /** Every file it touches, links resolved, refused ones included. */
  paths: string[]
  preview: string
  diffStat: DiffStat
  /** Those among the paths that later run as the person. */
  deferredExecutionPaths: string[]
  /** Why the first refused path is refused. */
  denial?: string
}

export async function planPatch(patch: string, { cwd, guard }: PatchContext): Promise<PatchPlan> {
  const operations = parsePatch(patch)
  if (operations.length === 0) throw new PatchParseError('the patch does not contain any file operations')
  const plan: PatchPlan = {
    ops: operations,
    paths: [],
    preview: renderPreview(operations),
    diffStat: diffStatOf(operations),
    deferredExecutionPaths: [],
  }
  for (const candidate of operations.flatMap(touchedPaths)) {
    const verdict = await guard.validate(candidate, cwd, 'write')
    const { path } = verdict
    if (!verdict.ok) plan.denial ??= `${candidate}: ${verdict.reason}`
    else if (plan.paths.includes(path)) throw new PatchParseError(`the patch changes ${path} more than once`)
    else if (verdict.deferredExecution) plan.deferredExecutionPaths.push(path)
    plan.paths.push(path)
  }
  return plan
}

const touchedPaths = (operation: PatchOperation): string[] =>
  operation.kind === 'update' && operation.moveTo !== undefined
    ? [operation.path, operation.moveTo]
    : [operation.path]

const MAX_LOW_RISK_OPERATIONS = 10
const MAX_LOW_RISK_LINES = 500

/** Whether the guardian model may allow the patch without the person. */
export const isLowRiskPatch = (plan: PatchPlan): boolean =>
  plan.denial === undefined &&
  plan.deferredExecutionPaths.length === 0 &&
  plan.ops.length <= MAX_LOW_RISK_OPERATIONS &&
  plan.diffStat.added + plan.diffStat.removed <= MAX_LOW_RISK_LINES &&
  plan.ops.every(
    operation => operation.kind === 'add' || (operation.kind === 'update' && operation.moveTo === undefined),
  )
