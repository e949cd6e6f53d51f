import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { access, constants, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { text } from 'node:stream/consumers'
import { childEnvironment } from '../../../node/child-environment.ts'
import { bundleOf } from '../../../node/own-program.ts'
import { signalGroup } from '../../../node/process-groups.ts'
import { refuseOtherNode } from '../../../node/refuse-other-node.ts'
import { syncDirectory } from '../../../node/replace-file.ts'
import { fault } from '../../fault.ts'

/** An application on this machine. */
export interface Installation {
  /** What an update replaces: on a Mac the whole bundle. */
  folder: string
  /** The folder of our code, seen from there. */
  code: string
}

export function installationOf(code: string): Installation {
  const folder = bundleOf(code)
  return { folder, code: relative(folder, code) }
}

/** An application that was fetched, whole and as it was signed. */
export interface Successor {
  version: string
  archive: Uint8Array
}

/**
 * Unpacks an application into a new folder, and refuses one that is not what was promised. `replaced` tells its form:
 * `codesign` checks a Mac's bundles, and refuses a plain folder.
 */
export async function unpack(
  { version, archive }: Successor,
  into: string,
  replaced: Installation | undefined,
): Promise<void> {
  await mkdir(into)
  // tar skips every entry that would land outside the folder, and then fails.
  await run('tar', ['-xzof', '-', '-C', into], archive)
  const code = join(into, replaced?.code ?? '')
  const about = JSON.parse(await readFile(join(code, 'package.json'), 'utf8'))
  if (about.version !== version) throw fault('FAILED', `The archive holds version ${about.version}.`)
  refuseOtherNode(code)
  if (process.platform === 'darwin' && replaced?.folder.endsWith('.app'))
    await run('codesign', ['--verify', '--deep', '--strict', into])
}

/**
 * Once this process has exited, moves the new version into the application's place and starts it. Returns the
 * function that cancels this.
 */
export async function replaceAtExit(installation: Installation, successor: Successor): Promise<() => void> {
  const { folder, code } = installation
  for (const changed of [folder, dirname(folder)]) await access(changed, constants.W_OK)
  const update = join(folder, UPDATE)
  const clear = () => rm(update, { recursive: true, force: true })
  await clear()
  try {
    await unpack(successor, update, installation)
    await flushAll(update)
  } catch (error) {
    await clear()
    throw error
  }
  const start = [process.execPath, ...process.execArgv, join(folder, code)]
  const waiting = spawn('/bin/sh', ['-c', REPLACE, 'sh', folder, ...start], {
    // Not our own working folder, which may be the one that is replaced.
    cwd: dirname(folder),
    // Orvo itself starts again: it gets the whole environment, the person's keys included.
    env: process.env,
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  await once(waiting, 'spawn')
  waiting.unref()
  return () => {
    signalGroup(waiting.pid ?? 0, 'SIGKILL')
    // What stays is cleared away by the next update.
    clear().catch(() => {})
  }
}

/** Where the new version is unpacked: inside the old one, since no task may write there. */
const UPDATE = '.update'

/**
 * The two moves follow each other at once, so that a crash hardly finds the place empty, and what was there comes
 * back when the second fails. Beside the application a task can have written: only what was made there since is used.
 */
const REPLACE = `
cat # ends when Orvo does: the system closes the other end
folder=$1
shift
old=$(mktemp -d "$folder.old-XXXXXX") && mv "$folder" "$old/app" && {
  mv "$old/app/${UPDATE}" "$folder" || mv "$old/app" "$folder"
}
[ -d "$folder" ] && rm -rf "$old"
exec "$@"`

/**
 * Syncs every file and folder (`syncDirectory` serves for both), or a power cut after the moves could leave an
 * application of empty files.
 */
async function flushAll(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isSymbolicLink()) await syncDirectory(join(entry.parentPath, entry.name))
  }
}

async function run(program: string, args: string[], input?: Uint8Array): Promise<void> {
  const child = spawn(program, args, { env: childEnvironment(), stdio: ['pipe', 'ignore', 'pipe'] })
  // Writing fails when the program exits early; its exit code reports that failure.
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  const [said, [code]] = await Promise.all([text(child.stderr), once(child, 'close')])
  if (code !== 0) throw fault('FAILED', `${program} failed: ${said}`)
}
