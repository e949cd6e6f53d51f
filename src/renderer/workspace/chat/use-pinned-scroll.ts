import { useLayoutEffect, useRef, useState } from 'react'
import { prefersReducedMotion } from '../../foundation/reduced-motion.ts'

const STICK_TO_BOTTOM = { offsetPx: 70 }
const ROOM_ABOVE_MESSAGE_PX = 12

/**
 * What the transcript does when its content grows: stay at the end, follow until the message just sent has risen to
 * the top and its answer can be read from the start, or leave the reader where they are.
 */
type Follow = 'end' | 'sent-message' | 'nothing'

/**
 * Keeps a growing transcript at its end until the reader scrolls away. What scrolls here only ever goes down, so a move
 * up is the reader's, be it by wheel, key or scroll bar.
 */
export function usePinnedScroll() {
  const region = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follow = useRef<Follow>('end')
  const [awayFromEnd, setAwayFromEnd] = useState(false)

  useLayoutEffect(() => {
    const scroller = region.current
    if (!scroller || !content.current) return
    let lastTop = scroller.scrollTop
    const below = () => scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight
    const notePosition = () => {
      lastTop = scroller.scrollTop
      // While we follow, the engine must not scroll too, to keep what is in view in its place: its moves up would pass
      // for the reader's.
      scroller.style.overflowAnchor = follow.current === 'nothing' ? 'auto' : 'none'
      setAwayFromEnd(follow.current !== 'end' && below() > STICK_TO_BOTTOM.offsetPx)
    }
    const onScroll = () => {
      const moved = scroller.scrollTop - lastTop
      // Content that shrinks also moves the position up, but leaves it at the very end.
      if (moved < 0 && below() > 1) follow.current = 'nothing'
      else if (moved > 0 && follow.current === 'nothing' && below() <= STICK_TO_BOTTOM.offsetPx)
        follow.current = 'end'
      notePosition()
    }
    const resizes = new ResizeObserver(() => {
      if (follow.current === 'end') scroller.scrollTop = scroller.scrollHeight
      else if (follow.current === 'sent-message' && raiseLastMessage(scroller)) follow.current = 'nothing'
      notePosition()
    })
    resizes.observe(scroller)
    resizes.observe(content.current)
    scroller.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      resizes.disconnect()
      scroller.removeEventListener('scroll', onScroll)
    }
  }, [])

  return {
    region,
    content,
    awayFromEnd,
    followSentMessage() {
      follow.current = 'sent-message'
    },
    scrollToEnd() {
      follow.current = 'end'
      setAwayFromEnd(false)
      const behavior = prefersReducedMotion() ? 'instant' : 'smooth'
      region.current?.scrollTo({ top: region.current.scrollHeight, behavior })
    },
  }
}

export type PinnedScroll = ReturnType<typeof usePinnedScroll>

/**
 * Scrolls the person's newest message as near to the top as the content below it allows, and an answer to where it
 * will stand once the steps above it are folded. Returns true when the answer is there.
 */
function raiseLastMessage(scroller: HTMLElement): boolean {
  const messages = [...scroller.querySelectorAll<HTMLElement>('[data-role]')]
  const message = messages.findLast(({ dataset }) => dataset.role === 'user')
  if (!message) return false
  const hasAnswer = messages.at(-1) !== message
  const steps = message.closest('[data-turn-id]')?.querySelector('[data-steps]')
  const stepsHeight = (hasAnswer && steps?.clientHeight) || 0
  const offset = message.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  const target = scroller.scrollTop + offset + stepsHeight - ROOM_ABOVE_MESSAGE_PX
  if (target > scroller.scrollTop) scroller.scrollTop = target
  return hasAnswer && target < scroller.scrollHeight - scroller.clientHeight
}
