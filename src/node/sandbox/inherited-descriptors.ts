import type { IOType } from 'node:child_process'
import { closeSync, openSync, readdirSync, readFileSync } from 'node:fs'

/**
 * Starts a program that gets the given descriptors and no other. Node hands on whatever it was itself started
 * with above descriptor 15, and through an open folder or socket a confined command would reach outside.
 */
export function startWithOnly<T>(
  given: readonly (IOType | number)[],
  start: (stdio: (IOType | number)[]) => T,
): T {
  const inherited = inheritedDescriptors().filter(fd => fd >= given.length)
  if (inherited.length === 0) return start([...given])
  const nothing = openSync('/dev/null', 'r+')
  try {
    const stdio = [...given]
    for (let fd = given.length; fd <= Math.max(...inherited); fd++) {
      stdio.push(inherited.includes(fd) ? nothing : 'ignore')
    }
    return start(stdio)
  } finally {
    closeSync(nothing)
  }
}

const O_CLOEXEC = 0o2000000

/** On Linux only: macOS itself closes them when Node starts a program. */
function inheritedDescriptors(): number[] {
  if (process.platform !== 'linux') return []
  return readdirSync('/proc/self/fd')
    .map(Number)
    .filter(fd => {
      try {
        const [, flags = ''] = /^flags:\s*(\d+)$/m.exec(readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8')) ?? []
        return (Number.parseInt(flags, 8) & O_CLOEXEC) === 0
      } catch {
        // The descriptor that was used for the listing itself, and is closed by now.
        return false
      }
    })
}
