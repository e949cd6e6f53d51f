import { monitorEventLoopDelay } from 'node:perf_hooks'

/** One run; answers the milliseconds of the part that counts, so that starting and cleaning up do not. */
export type Run = () => Promise<number>

/** The most that our figure may be: a multiple of the baseline, a time, or a time on top of the baseline. */
type Target = { times: number } | { ms: number } | { msMore: number }

export interface Comparison {
  what: string
  ours: Run
  /** The least that could do the same job, as a measure of this machine at this hour. */
  baseline: Run
  target: Target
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
  const figures: { ours: number[]; baseline: number[] } = { ours: [], baseline: [] }
  for (let round = 0; round < rounds; round++) {
    figures.baseline.push(await baseline())
    figures.ours.push(await ours())
  }
  report({ what, unit, target, figure: median(figures.ours), base: median(figures.baseline) })
}

/** Prints a figure beside its baseline, and whether it meets its target. */
export function report({
  what,
  figure,
  base,
  target,
  unit = 'ms',
}: Pick<Comparison, 'what' | 'target' | 'unit'> & { figure: number; base: number }): void {
  const shown = (value: number) => `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`
  const times = figure / base
  const limit = limitOf(target, base)
  const wanted = 'times' in target ? `${target.times}×` : shown(limit)
  console.log(
    `${figure <= limit ? '✓' : '✗'} ${what}: ${shown(figure)}, baseline ${shown(base)}, ` +
      `ratio ${times.toFixed(2)}×, target ${wanted}`,
  )
}

function limitOf(target: Target, base: number): number {
  if ('times' in target) return base * target.times
  return 'ms' in target ? target.ms : base + target.msMore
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
