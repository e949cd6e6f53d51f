const SLACK_PX = 16

/** A ref that keeps a box scrolled to the end of its one child, except while the reader has scrolled up. */
export function followEnd(box: HTMLElement | null): (() => void) | undefined {
  if (!box?.firstElementChild) return undefined
  let follows = true
  let lastTop = 0

  // Only a move up stops the following. A gap at the end may be content that grew after our own scroll.
  const onScroll = () => {
    if (box.scrollHeight - box.scrollTop - box.clientHeight <= SLACK_PX) follows = true
    else if (box.scrollTop < lastTop) follows = false
    lastTop = box.scrollTop
  }
  const growth = new ResizeObserver(() => {
    if (!follows) return
    box.scrollTop = box.scrollHeight
    lastTop = box.scrollTop
  })

  box.addEventListener('scroll', onScroll)
  growth.observe(box.firstElementChild)
  return () => {
    box.removeEventListener('scroll', onScroll)
    growth.disconnect()
  }
}
