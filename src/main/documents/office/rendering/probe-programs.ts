/*
 * Looks for the two programs that rendering needs and runs each once with its version flag. A
 * program counts as available only if that run ends well; otherwise the result carries a reason
 * that can be shown. Known install paths go before the folders of the PATH, and the first
 * executable file wins, so a broken one there is not passed over for a later one. Cancellation and
 * timeouts are no finding about a program and are thrown on to the caller.
 */
import { access, constants, realpath, stat } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { errMessage } from '../../../../shared/err-message.ts'
import { errorCode } from '../../file-access.ts'
import type { Limits, OperationDeadline } from '../operation-deadline.ts'
import { cleanProcessDetail, runOfficeProcess } from './office-process.ts'

/**
 * An upper bound for one probe: with 60 seconds left it gets 15, with 4 seconds left it gets 4.
 */
const PROBE_TIMEOUT_MS = 15_000

interface Program {
  name: string
  /** Tried before the PATH, which holds none of them in an application that was opened from the Finder. */
  knownPaths: string[]
  versionFlag: string
}

const SOFFICE: Program = {
  name: 'soffice',
  knownPaths: [
    '/Applications/LibreOffice.app/Contents/MacOS/soffice',
    '/opt/homebrew/bin/soffice',
    '/usr/local/bin/soffice',
  ],
  versionFlag: '--version',
}

const PDFTOPPM: Program = {
  name: 'pdftoppm',
  knownPaths: ['/opt/homebrew/bin/pdftoppm', '/usr/local/bin/pdftoppm'],
  versionFlag: '-v',
}

type Usable = { available: true; path: string; version: string | null; reason: null }
/**
 * When unavailable, `path` tells two cases apart: null means not found, a path means found but not
 * able to run.
 */
type ExecutableProbe = Usable | { available: false; path: string | null; version: null; reason: string }

export type RenderPrograms = { soffice: Usable; pdftoppm: Usable }

export type OfficeCapabilities =
  | ({ available: true } & RenderPrograms)
  | { available: false; soffice: ExecutableProbe; pdftoppm: ExecutableProbe }

/** Finds LibreOffice and Poppler, and asks each for its version to see that it runs. */
export async function probePrograms(cwd: string, deadline: OperationDeadline): Promise<OfficeCapabilities> {
  const soffice = await probeExecutable(SOFFICE, cwd, deadline.remaining())
  const pdftoppm = await probeExecutable(PDFTOPPM, cwd, deadline.remaining())
  // Testing both flags narrows both types to `Usable`, so whoever holds `RenderPrograms` need not
  // check the paths for null.
  if (soffice.available && pdftoppm.available) return { available: true, soffice, pdftoppm }
  return { available: false, soffice, pdftoppm }
}

async function probeExecutable(
  program: Program,
  cwd: string,
  { signal, timeoutMs }: Limits,
): Promise<ExecutableProbe> {
  const { name, versionFlag } = program
  const path = await findExecutable(program)
  const unavailable = (reason: string) => ({ available: false as const, path, version: null, reason })
  if (!path) return unavailable(`${name} was not found in a trusted install location or PATH.`)
  try {
    const options = { cwd, signal, timeoutMs: Math.min(timeoutMs, PROBE_TIMEOUT_MS) }
    const { stdout, stderr } = await runOfficeProcess(path, [versionFlag], options)
    // Some programs, `pdftoppm` among them, print their version to stderr. One that prints nothing
    // is still available, with a null version.
    return { available: true, path, version: cleanProcessDetail(stdout || stderr) || null, reason: null }
  } catch (error) {
    // Were these turned into "unavailable", a cancelled call would look like a missing program. A
    // probe that uses up its own 15 seconds is thrown too.
    if (errorCode(error) === 'aborted' || errorCode(error) === 'timeout') throw error
    return unavailable(errMessage(error) || `${name} could not be started.`)
  }
}

async function findExecutable({ name, knownPaths }: Program): Promise<string | null> {
  // An empty entry has to go, for `join` would make of it a bare name, looked up in the current
  // folder.
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  for (const candidate of [...knownPaths, ...folders.map(folder => join(folder, name))]) {
    try {
      const path = await realpath(candidate)
      await access(path, constants.X_OK)
      // Folders pass the check for X_OK as well, so only a regular file is taken.
      if ((await stat(path)).isFile()) return path
    } catch {
      // Not there, or not ours to run: the next place may have it.
    }
  }
  return null
}
