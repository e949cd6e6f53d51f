import { spawn } from 'node:child_process'

/**
 * Kills a process group should this process end before it. A process that crashes or is killed runs no handler, so a
 * small shell does the watching: it reads from a pipe whose other end the system closes with us.
 *
 * Returns the function that dismisses the guard. Call it when the group has ended, as its number may be given out
 * again.
 */
export function guardAgainstOrphans(pgid: number): () => void {
  // Detached, or a signal to our own group would take the guard along with us.
  const guard = spawn('/bin/sh', ['-c', 'read -r _; kill -s KILL -- "-$0"', String(pgid)], {
    cwd: '/',
    env: {},
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  // The group can do its work without a guard.
  guard.on('error', () => {})
  return () => void guard.kill('SIGKILL')
}
