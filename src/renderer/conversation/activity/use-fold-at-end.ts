import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { scrollParent } from '../disclosure/scroll-parent.ts'

/**
 * Folds the steps of a turn when it ends, and scrolls up by as much, so that the answer below them stays where it is
 * being read. Where the transcript cannot scroll that far, they stay open. The box that gets the ref holds the steps.
 */
export function useFoldAtEnd(isRunning: boolean, fold: () => void): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null)
  const [wasRunning] = useState(isRunning)

  // biome-ignore lint/correctness/useExhaustiveDependencies: it folds once, at the turn's end.
  useLayoutEffect(() => {
    if (!wasRunning || isRunning) return
    const steps = ref.current
    const answers = steps?.closest('[data-turn-id]')?.querySelectorAll('[data-role="agent"]')
    const answer = answers && [...answers].at(-1)
    const scroller = answer && scrollParent(answer)
    if (!steps || !scroller || scroller.scrollTop < steps.offsetHeight) return
    fold()
    // Read only when the transcript has scrolled to the answer's last words, which may come with the turn's end.
    let top: number | undefined
    const resizes = new ResizeObserver(() => {
      top ??= answer.getBoundingClientRect().top
      scroller.scrollTop += answer.getBoundingClientRect().top - top
      if (steps.offsetHeight === 0) resizes.disconnect()
    })
    resizes.observe(steps)
    return () => resizes.disconnect()
  }, [isRunning])

  return ref
}
