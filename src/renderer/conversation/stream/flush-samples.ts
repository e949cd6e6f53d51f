const MAX_SAMPLES = 10_000

const probe = globalThis as { __ostrelCollectFlushSamples?: boolean; __ostrelFlushSamples?: number[] }

/** Runs a publication, and records how long it took if somebody who measures the page has asked for that. */
export function sampleFlush(publish: () => void): void {
  const started = performance.now()
  publish()
  if (!probe.__ostrelCollectFlushSamples) return
  probe.__ostrelFlushSamples ??= []
  if (probe.__ostrelFlushSamples.push(performance.now() - started) > MAX_SAMPLES)
    probe.__ostrelFlushSamples.shift()
}
