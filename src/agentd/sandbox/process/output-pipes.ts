import { execFile } from 'node:child_process'
import { constants, openSync, unlinkSync } from 'node:fs'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'

export interface OutputPipe {
  reader: Socket
  /** The descriptor to start a program with. Whoever does that closes it. */
  writer: number
}

const NAMES = ['stdout', 'stderr'] as const

/**
 * Makes real pipes for a program's output. Node itself would take sockets, and those cannot be opened by name on Linux:
 * a script that writes to /dev/stderr would fail. On a Mac they can, while the end of a named pipe is never told to its
 * reader there: every command would seem to run for ever.
 */
export async function makeOutputPipes(folder: string): Promise<void> {
  if (process.platform === 'darwin') return
  await promisify(execFile)('/usr/bin/mkfifo', ['-m', '600', ...NAMES.map(name => join(folder, name))])
}

/** Opens the pipes that were made in the folder: standard output, then standard error. None on a Mac. */
export const openOutputPipes = (folder: string): OutputPipe[] =>
  process.platform === 'darwin' ? [] : NAMES.map(name => openPipe(join(folder, name)))

function openPipe(path: string): OutputPipe {
  // The reading end is opened first and non-blocking, so that neither open blocks. Reading starts only once the
  // writing end is open, since a pipe without a writer reads as ended.
  const fd = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
  const writer = openSync(path, constants.O_WRONLY)
  unlinkSync(path)
  return { reader: new Socket({ fd, readable: true, writable: false }), writer }
}
