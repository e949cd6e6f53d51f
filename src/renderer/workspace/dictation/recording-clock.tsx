import { useEffect, useState } from 'react'

const TICK_MS = 250

function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

/** Counts from the start of a recording, and keeps its last reading once that has ended. */
export function RecordingClock({ startedAt, running }: { startedAt: number; running: boolean }) {
  const [now, setNow] = useState(startedAt)
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [running])
  return formatDuration(now - startedAt)
}
