import type { Platform } from './contract.ts'

type Sink = Parameters<Platform['setLog']>[0]
type Level = Parameters<Sink>[0]

const MAX_EARLY_LINES = 200
const earlyLines: Parameters<Sink>[] = []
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
  else if (earlyLines.length < MAX_EARLY_LINES) earlyLines.push([level, event, plain])
}

export function setLog(next: Sink): void {
  sink = next
  for (const line of earlyLines.splice(0)) next(...line)
}

const ignored = new Set<string>()

/** Logs, once for each name, an option that this shell accepts but cannot honour. */
export function logIgnored(option: string): void {
  if (ignored.has(option)) return
  ignored.add(option)
  log('info', 'platform.ignored', { option })
}
