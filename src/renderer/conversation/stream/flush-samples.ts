const MAX_SAMPLES = 10_000

const probe = globalThis as { __ostrelCollectFlushSamples?: boolean; __ostrelFlushSamples?: number[] }

/** Runs a flush of the stream store. To see how long each takes, set the first flag above in the developer tools. */
export function sampleFlush(publish: () => void): void {
  const started = performance.now()
  publish()
  if (!probe.__ostrelCollectFlushSamples) return
  probe.__ostrelFlushSamples ??= []
  if (probe.__ostrelFlushSamples.push(performance.now() - started) > MAX_SAMPLES)
    probe.__ostrelFlushSamples.shift()
}
