import { LONGEST_PATH, type PathAccess, type PathGuard } from '../../../node/path-guard/path-guard.ts'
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
  const reads = new Set<string>()
  const writes = new Set<string>()
  // Where the commands before have gone, when that is not the working folder.
  let folder = ''
  for (const command of commands) {
    const name = baseName(command.program)
    const operands = withoutTexts(command)
    const paths = operands.filter(looksLikePath)
    const hasDestination = LAST_OPERAND_IS_DESTINATION.has(name) && paths.length > 1
    const read = hasDestination ? paths.length - 1 : WRITE_OPERAND_PROGRAMS.has(name) ? 0 : paths.length
    const here = (path: string) => (folder === '' || /^[/~]/.test(path) ? path : `${folder}/${path}`)
    for (const path of [...paths.slice(0, read), ...command.reads.filter(looksLikePath)])
      reads.add(here(path))
    for (const path of [...paths.slice(read), ...command.writes]) writes.add(here(path))
    const next = name === 'cd' ? here(operands[0] ?? '~') : folder
    if (next.length <= LONGEST_PATH) folder = next
  }
  const named = (paths: Set<string>) => [...paths].filter(path => path !== '' && !STANDARD_DEVICES.has(path))
  return { reads: named(reads), writes: named(writes) }
}

const looksLikePath = (word: string): boolean => /[/.]|^~$/.test(word)
