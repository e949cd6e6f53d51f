const MAX_SAMPLES = 10_000

const probe = globalThis as { __ostrelCollectFlushSamples?: boolean; __ostrelFlushSamples?: number[] }

/** Runs a flush of the stream store, and records its duration while a benchmark has set the flag above. */
export function sampleFlush(publish: () => void): void {
  const started = performance.now()
  publish()
  if (!probe.__ostrelCollectFlushSamples) return
  probe.__ostrelFlushSamples ??= []
  if (probe.__ostrelFlushSamples.push(performance.now() - started) > MAX_SAMPLES)
    probe.__ostrelFlushSamples.shift()
}
