import { monitorEventLoopDelay } from 'node:perf_hooks'

/** One run; answers the milliseconds of the part that counts, so that starting and cleaning up do not. */
export type Run = () => Promise<number>

export interface Comparison {
  what: string
  ours: Run
  /** The least that could do the same job, as a measure of this machine at this hour. */
  baseline: Run
  target: { times: number } | { ms: number }
  rounds?: number
  /** For runs that measure something other than milliseconds. */
  unit?: string
}

/** Runs both in turn, so that whatever else the machine does meets them alike, and prints their medians. */
export async function compare({
  what,
  ours,
  baseline,
  target,
  rounds = 7,
  unit = 'ms',
}: Comparison): Promise<void> {
  const shown = (value: number) => `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`
  const figures: { ours: number[]; baseline: number[] } = { ours: [], baseline: [] }
  for (let round = 0; round < rounds; round++) {
    figures.baseline.push(await baseline())
    figures.ours.push(await ours())
  }
  const figure = median(figures.ours)
  const base = median(figures.baseline)
  const times = figure / base
  const met = 'times' in target ? times <= target.times : figure <= target.ms
  const wanted = 'times' in target ? `${target.times}×` : shown(target.ms)
  console.log(
    `${met ? '✓' : '✗'} ${what}: ${shown(figure)}, baseline ${shown(base)}, ` +
      `ratio ${times.toFixed(2)}×, target ${wanted}`,
  )
}

/** The milliseconds that a piece of work takes as a whole. */
export async function timed(work: () => unknown): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

/** The longest time for which the main thread answered nothing during a piece of work. */
export async function longestStall(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await work()
  delay.disable()
  return delay.max / 1e6
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}
