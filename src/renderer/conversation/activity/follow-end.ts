const SLACK_PX = 16

/** A ref that keeps a box scrolled to the end of its one child, except while the reader has scrolled up. */
export function followEnd(box: HTMLElement | null): (() => void) | undefined {
  if (!box?.firstElementChild) return undefined
  let follows = true
  let lastTop = 0

  // Being short of the end proves nothing: the content may have grown between our own scroll and its event.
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
