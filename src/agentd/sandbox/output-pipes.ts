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

/**
 * Real pipes for a program's output. Node itself would take sockets, and those cannot be opened by name on Linux: a
 * script that writes to /dev/stderr would fail.
 */
export async function outputPipes(folder: string): Promise<[stdout: OutputPipe, stderr: OutputPipe]> {
  const [stdout, stderr] = [join(folder, 'stdout'), join(folder, 'stderr')]
  await promisify(execFile)('/usr/bin/mkfifo', ['-m', '600', stdout, stderr])
  return [openPipe(stdout), openPipe(stderr)]
}

function openPipe(path: string): OutputPipe {
  // In this order neither waits for the other; and a pipe that is read before anybody can write has ended.
  const fd = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
  const writer = openSync(path, constants.O_WRONLY)
  unlinkSync(path)
  return { reader: new Socket({ fd, readable: true, writable: false }), writer }
}
