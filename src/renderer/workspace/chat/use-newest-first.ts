import { useEffect, useState } from 'react'

const FIRST_TURNS = 6
const TURNS_PER_STEP = 8
/** A streaming answer may leave the page no idle time at all. */
const LONGEST_WAIT_MS = 50

/**
 * The index of the first turn to draw. A long task opens with its newest turns, which are all that can be seen, and
 * the older ones follow in steps short enough not to hold up a key press.
 */
export function useNewestFirst(turnCount: number): number {
  const [drawn, setDrawn] = useState(FIRST_TURNS)
  useEffect(() => {
    if (turnCount === 0 || drawn === Infinity) return
    const next = drawn + TURNS_PER_STEP
    const step = requestIdleCallback(() => setDrawn(next < turnCount ? next : Infinity), {
      timeout: LONGEST_WAIT_MS,
    })
    return () => cancelIdleCallback(step)
  }, [turnCount, drawn])
  return Math.max(0, turnCount - drawn)
}
