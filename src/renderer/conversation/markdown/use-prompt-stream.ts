import { useEffect, useEffectEvent, useState } from 'react'

const LONGEST_DELAY_MS = 250
/** Some seconds of a model's writing. To draw more at once would hold up the keys that the person presses meanwhile. */
const QUICKLY_DRAWN_CHARS = 2000

/**
 * React starts a deferred drawing anew whenever more text arrives. On a busy machine it may then not be done before the
 * stream pauses, seconds later. This returns what is deferred, but after a moment the newest, drawn at once.
 */
export function usePromptStream<T extends { textLength: number }>(newest: T, deferred: T): T {
  const [prompt, setPrompt] = useState(newest)
  const shown = prompt.textLength > deferred.textLength ? prompt : deferred
  const isBehind = deferred !== newest
  const catchUp = useEffectEvent(() => {
    if (newest.textLength - shown.textLength < QUICKLY_DRAWN_CHARS) setPrompt(newest)
  })
  useEffect(() => {
    if (!isBehind) return
    const timer = setInterval(() => catchUp(), LONGEST_DELAY_MS)
    return () => clearInterval(timer)
  }, [isBehind])
  return shown
}
