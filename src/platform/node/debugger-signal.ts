import { build } from '../build.ts'

/**
 * At SIGUSR1 Node opens its debugger on a port through which every user of the machine can run code in the process.
 * A listener of our own takes the place of that.
 */
export function ignoreDebuggerSignal(): void {
  if (build.packaged) process.on('SIGUSR1', () => {})
}
