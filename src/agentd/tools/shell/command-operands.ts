import type { PathAccess, PathGuard } from '../../../node/path-guard/path-guard.ts'
import { dedupe } from '../../../node/path-guard/protected-paths.ts'
import { baseName, names } from '../../../node/sandbox/programs.ts'
import { normalizeArgv } from '../../safety/command-tokens.ts'
import { type SimpleCommand, simpleCommands } from '../../safety/simple-commands.ts'
import { withoutTexts } from './text-arguments.ts'

/** Programs that write what they are given. */
const WRITE_OPERAND_PROGRAMS = names(`
  touch mkdir rm rmdir mv cp rsync tee truncate chmod chown ln install`)

/** Of those, the ones that read all but the last. */
const LAST_OPERAND_IS_DESTINATION = names('mv cp rsync install ln')

/** Streams that every program has, and the one that swallows everything. They hold nothing of anybody's. */
const STANDARD_DEVICES = names('/dev/null /dev/stdin /dev/stdout /dev/stderr')

export interface Operands {
  readPaths: string[]
  writePaths: string[]
  /** Those among the written paths that later run as the person. */
  deferredExecutionPaths: string[]
}

/**
 * What a command reads and writes, as far as its words tell, and where that really lies. Paths that the guard
 * refuses are among them: the classifier judges those.
 */
export async function resolveOperands(command: string, cwd: string, guard: PathGuard): Promise<Operands> {
  const { reads, writes } = sortOperands(simpleCommands(command))
  const operands: Operands = { readPaths: [], writePaths: [], deferredExecutionPaths: [] }
  const validate = (path: string, access: PathAccess) => guard.validate(path, cwd, access)
  // One by one: there may be thousands, and other tasks need the disk meanwhile.
  for (const path of normalizeArgv(reads, cwd)) operands.readPaths.push((await validate(path, 'read')).path)
  for (const path of normalizeArgv(writes, cwd)) {
    const verdict = await validate(path, 'write')
    operands.writePaths.push(verdict.path)
    if (verdict.ok && verdict.deferredExecution) operands.deferredExecutionPaths.push(verdict.path)
  }
  return operands
}

/** @internal Exported for tests. */
export function sortOperands(commands: readonly SimpleCommand[]): { reads: string[]; writes: string[] } {
  const sorted = commands.map(command => {
    const name = baseName(command.program)
    const paths = withoutTexts(command).filter(looksLikePath)
    const hasDestination = LAST_OPERAND_IS_DESTINATION.has(name) && paths.length > 1
    const read = hasDestination ? paths.length - 1 : WRITE_OPERAND_PROGRAMS.has(name) ? 0 : paths.length
    return {
      reads: [...paths.slice(0, read), ...command.reads.filter(looksLikePath)],
      writes: [...paths.slice(read), ...command.writes],
    }
  })
  const named = (paths: string[]) => dedupe(paths).filter(path => !STANDARD_DEVICES.has(path))
  return {
    reads: named(sorted.flatMap(({ reads }) => reads)),
    writes: named(sorted.flatMap(({ writes }) => writes)),
  }
}

const looksLikePath = (word: string): boolean => /[/.]|^~$/.test(word)
