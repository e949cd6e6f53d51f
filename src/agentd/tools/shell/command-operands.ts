import type { PathAccess, PathGuard } from '../../../node/path-guard/path-guard.ts'
import { dedupe } from '../../../node/path-guard/protected-paths.ts'
import { baseName } from '../../../node/sandbox/programs.ts'

/** Programs that write what they are given. */
const WRITE_OPERAND_PROGRAMS: ReadonlySet<string> = new Set([
  'touch',
  'mkdir',
  'rm',
  'rmdir',
  'mv',
  'cp',
  'rsync',
  'tee',
  'truncate',
  'chmod',
  'chown',
  'ln',
  'install',
])

/** Of those, the ones that read all but the last. */
const LAST_OPERAND_IS_DESTINATION: ReadonlySet<string> = new Set(['mv', 'cp', 'rsync', 'install', 'ln'])

const ENDS_SIMPLE_COMMAND: ReadonlySet<string> = new Set(['|', '||', '&&', ';', '&'])

/**
 * What a command reads and writes, as far as its words tell, and where that really lies. Paths that the guard
 * refuses are among them: the classifier judges those.
 */
export async function resolveOperands(
  tokens: readonly string[],
  cwd: string,
  guard: PathGuard,
): Promise<{ readPaths: string[]; writePaths: string[] }> {
  const { reads, writes } = sortOperands(tokens)
  const resolved = async (paths: string[], access: PathAccess) => {
    const found: string[] = []
    // One by one: there may be thousands, and other tasks need the disk meanwhile.
    for (const path of paths) found.push((await guard.validate(path, cwd, access)).path)
    return found
  }
  return { readPaths: await resolved(reads, 'read'), writePaths: await resolved(writes, 'write') }
}

/** @internal Exported for tests. */
export function sortOperands(tokens: readonly string[]): { reads: string[]; writes: string[] } {
  const reads: string[] = []
  const writes: string[] = []
  let program = ''
  let operands: string[] = []
  let expectsProgram = true
  let expectsTarget = false

  const flushOperands = () => {
    const name = baseName(program)
    const paths = operands.filter(operand => /[/.]/.test(operand))
    operands = []
    const hasDestination = LAST_OPERAND_IS_DESTINATION.has(name) && paths.length > 1
    const read = hasDestination ? paths.length - 1 : WRITE_OPERAND_PROGRAMS.has(name) ? 0 : paths.length
    reads.push(...paths.slice(0, read))
    writes.push(...paths.slice(read))
  }

  for (const token of tokens) {
    if (ENDS_SIMPLE_COMMAND.has(token)) {
      flushOperands()
      expectsProgram = true
      expectsTarget = false
    } else if (token === '>' || token === '>>') {
      expectsTarget = true
    } else if (token === '<') {
      expectsTarget = false
    } else if (expectsTarget) {
      writes.push(token)
      expectsTarget = false
    } else if (expectsProgram) {
      program = token
      expectsProgram = false
    } else if (!token.startsWith('-')) {
      operands.push(token)
    }
  }
  flushOperands()
  return { reads: dedupe(reads), writes: dedupe(writes) }
}
