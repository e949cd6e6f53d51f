/** What Linux tells of running processes. */

import { readdirSync, readFileSync } from 'node:fs'

const TICKS_PER_SECOND = 100

export interface ProcessFacts {
  pid: number
  parent: number
  command: string
  /** Seconds on a core since it started, with those of its ended children. */
  cpu: number
}

function factsOf(pid: number): ProcessFacts[] {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The fields behind the program's name, which may itself hold blanks.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const cpu = fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0) / TICKS_PER_SECOND
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
    return [{ pid, parent: Number(fields[1]), command, cpu }]
  } catch {
    return [] // It has just ended.
  }
}

function homeOf(pid: number): string | undefined {
  try {
    return /(?:^|\0)HOME=([^\0]*)/.exec(readFileSync(`/proc/${pid}/environ`, 'utf8'))?.[1]
  } catch {
    return undefined // Ended, or somebody else's.
  }
}

/** Those that were started with this home folder or name it, orphans included, and all their descendants. */
export function processesAt(home: string): ProcessFacts[] {
  const all = readdirSync('/proc').map(Number).filter(Boolean).flatMap(factsOf)
  const found = new Set(all.filter(({ pid, command }) => homeOf(pid) === home || command.includes(home)))
  for (const { pid } of found) for (const other of all) if (other.parent === pid) found.add(other)
  return [...found]
}

export const descriptorsOf = (pid: number): number => readdirSync(`/proc/${pid}/fd`).length
