import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { readFile, realpath, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { dedupe } from '../../node/path-guard/protected-paths.ts'
import {
  baseName,
  CURATED_PATH,
  DEFAULT_EXEC_DENY_PATHS,
  EXEC_DENY_BASENAMES,
} from '../../node/sandbox/programs.ts'
import { normalizeArgv } from '../safety/command-tokens.ts'
import { simpleCommands } from '../safety/simple-commands.ts'

export class ExecDeniedError extends Error {
  override readonly name = 'ExecDeniedError'
  readonly program: string
  readonly matched: string

  constructor(program: string, matched: string) {
    super(`execution of "${program}" is refused (rung 3: matches ${matched})`)
    this.program = program
    this.matched = matched
  }
}

/** The real path of the program that a token starts, or none. */
async function resolveProgram(token: string, cwd: string): Promise<string | undefined> {
  const candidates = token.includes('/')
    ? [resolve(cwd, token)]
    : CURATED_PATH.split(':').map(folder => `${folder}/${token}`)
  for (const candidate of candidates) {
    const real = await realpath(candidate).catch(() => undefined)
    if (real !== undefined) return real
  }
  return undefined
}

/**
 * Refuses a command line that starts a denied program: one of its name, one that really is it, or one with the same
 * content.
 */
export async function assertExecAllowed(
  command: string,
  cwd: string,
  extraDenied: readonly string[],
): Promise<void> {
  const denied = [...DEFAULT_EXEC_DENY_PATHS, ...extraDenied]
  const programs = simpleCommands(command).map(({ program }) => program)
  for (const token of normalizeArgv(dedupe(programs), cwd)) {
    const name = baseName(token)
    if (EXEC_DENY_BASENAMES.includes(name) || denied.includes(token)) {
      throw new ExecDeniedError(token, `denylisted program name "${name}"`)
    }
    const real = await resolveProgram(token, cwd)
    if (real === undefined) continue
    if (denied.includes(real)) throw new ExecDeniedError(token, `resolved realpath ${real}`)
    const original = await originalOf(real, denied)
    if (original !== undefined) throw new ExecDeniedError(token, `content hash of ${original}`)
  }
}

interface Content {
  size: number
  sha256: string
}

/** Denied programs do not change while the daemon runs, so each is read once. */
const deniedContents = new Map<string, Promise<Content | undefined>>()

/** The denied program that a file is a copy of. */
async function originalOf(file: string, denied: readonly string[]): Promise<string | undefined> {
  const size = await hashableSize(file)
  if (size === undefined) return undefined
  let sha256: string | undefined
  for (const path of denied) {
    const content = deniedContents.get(path) ?? contentOf(path)
    deniedContents.set(path, content)
    const known = await content
    // Only a file of the same size can be a copy, and hardly any is: most commands hash nothing.
    if (known?.size !== size) continue
    sha256 ??= (await contentOf(file))?.sha256
    if (known.sha256 === sha256) return path
  }
  return undefined
}

async function contentOf(path: string): Promise<Content | undefined> {
  const size = await hashableSize(path)
  if (size === undefined) return undefined
  // Should a pipe have taken the file's place meanwhile, opening it must not wait for a writer.
  const flag = constants.O_RDONLY | constants.O_NONBLOCK
  const bytes = await readFile(path, { flag }).catch(() => undefined)
  return bytes && { size, sha256: hash('sha256', bytes) }
}

const LARGEST_HASHED = 8 * 1024 * 1024

async function hashableSize(path: string): Promise<number | undefined> {
  const found = await stat(path).catch(() => undefined)
  return found?.isFile() && found.size <= LARGEST_HASHED ? found.size : undefined
}
