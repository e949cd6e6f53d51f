import { useEffect, useState } from 'react'

const WAVEFORM_BARS = 24
const RESTING_LEVEL = 0.12
const REPAINT_MS = 75
const SAMPLES = 256
/** Speech is far quieter than what a microphone can take. */
const GAIN = 3.6

const AT_REST: readonly number[] = Array(WAVEFORM_BARS).fill(RESTING_LEVEL)

/** The loudness of the last two seconds, the newest on the right. */
export function Waveform({ stream }: { stream?: MediaStream }) {
  const [levels, setLevels] = useState(AT_REST)
  useEffect(() => stream && watchLevel(stream, level => setLevels(old => [...old.slice(1), level])), [stream])
  return (
    <div
      aria-hidden
      className="flex h-5 w-24 min-w-0 items-center justify-end gap-0.5 overflow-hidden mask-l-from-60%"
    >
      {levels.map((level, position) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the bars stand still while the levels move through them
          key={position}
          className="w-0.5 shrink-0 rounded-full bg-primary"
          style={{ height: `${level * 100}%` }}
        />
      ))}
    </div>
  )
}

/** Returns the function that stops watching. */
function watchLevel(stream: MediaStream, onLevel: (level: number) => void): () => void {
  const context = new AudioContext()
  const analyser = new AnalyserNode(context, { fftSize: SAMPLES })
  context.createMediaStreamSource(stream).connect(analyser)
  const samples = new Uint8Array(SAMPLES)
  let paintedAt = 0
  let frame = requestAnimationFrame(function sample(now) {
    frame = requestAnimationFrame(sample)
    if (now - paintedAt < REPAINT_MS) return
    paintedAt = now
    analyser.getByteTimeDomainData(samples)
    const meanSquare = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0) / SAMPLES
    onLevel(Math.min(1, Math.max(RESTING_LEVEL, Math.sqrt(meanSquare) * GAIN)))
  })
  return () => {
    cancelAnimationFrame(frame)
    context.close().catch(() => {}) // It fails only when it is closed already.
  }
}
