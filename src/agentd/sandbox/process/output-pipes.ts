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
 * a script that writes to /dev/stderr would fail.
 */
export async function makeOutputPipes(folder: string): Promise<void> {
  await promisify(execFile)('/usr/bin/mkfifo', ['-m', '600', ...NAMES.map(name => join(folder, name))])
}

/** Opens the pipes that were made in the folder: standard output, then standard error. */
export const openOutputPipes = (folder: string): [OutputPipe, OutputPipe] => [
  openPipe(join(folder, NAMES[0])),
  openPipe(join(folder, NAMES[1])),
]

function openPipe(path: string): OutputPipe {
  // The reading end is opened first and non-blocking, so that neither open blocks. Reading starts only once the
  // writing end is open, since a pipe without a writer reads as ended.
  const fd = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
  const writer = openSync(path, constants.O_WRONLY)
  unlinkSync(path)
  return { reader: new Socket({ fd, readable: true, writable: false }), writer }
}
