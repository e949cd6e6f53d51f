import type { Platform } from './contract.ts'

type Sink = Parameters<Platform['setLog']>[0]
type Level = Parameters<Sink>[0]

const keptAtMost = 200
const kept: Parameters<Sink>[] = []
let sink: Sink | undefined

/** Writes a line to the application's log. Lines made before there is one wait for it. */
export function log(level: Level, event: `platform.${string}`, fields: object = {}): void {
  if (sink) sink(level, event, fields)
  else if (kept.length < keptAtMost) kept.push([level, event, fields])
}

export function setLog(next: Sink): void {
  sink = next
  for (const line of kept.splice(0)) next(...line)
}

const ignored = new Set<string>()

/** Notes, once for each name, a wish that this shell accepts but cannot fulfil. */
export function logIgnored(wish: string): void {
  if (ignored.has(wish)) return
  ignored.add(wish)
  log('info', 'platform.ignored', { wish })
}
