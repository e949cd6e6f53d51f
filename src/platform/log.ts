import type { Platform } from './contract.ts'

type Sink = Parameters<Platform['setLog']>[0]
type Level = Parameters<Sink>[0]

const keptAtMost = 200
const kept: Parameters<Sink>[] = []
let sink: Sink | undefined

/**
 * Writes a line to the application's log; lines made before there is one wait for it. The log takes only
 * lower-case letters, digits and underscores between the dots of an event. Errors may stand in the fields.
 */
export function log(level: Level, event: `platform.${string}`, fields: object = {}): void {
  const plain = Object.fromEntries(
    // An error's message and stack are not enumerable, so JSON would write it as {}.
    Object.entries(fields).map(([name, value]) => [name, value instanceof Error ? value.stack : value]),
  )
  if (sink) sink(level, event, plain)
  else if (kept.length < keptAtMost) kept.push([level, event, plain])
}

export function setLog(next: Sink): void {
  sink = next
  for (const line of kept.splice(0)) next(...line)
}

const ignored = new Set<string>()

/** Logs, once for each name, an option that this shell accepts but cannot honour. */
export function logIgnored(wish: string): void {
  if (ignored.has(wish)) return
  ignored.add(wish)
  log('info', 'platform.ignored', { wish })
}
