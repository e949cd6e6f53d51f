const BLINK_MS = 10_000

/**
 * Lets the caret stop blinking while the person does nothing. The message field nearly always has the focus, and each
 * blink draws a frame: that was most of what an idle application cost.
 */
export function restCaretWhenIdle(): void {
  const { style } = document.documentElement
  let timer: ReturnType<typeof setTimeout> | undefined
  const blink = () => {
    style.removeProperty('caret-animation')
    clearTimeout(timer)
    timer = setTimeout(() => style.setProperty('caret-animation', 'manual'), BLINK_MS)
  }
  for (const type of ['focusin', 'keydown', 'pointerdown']) window.addEventListener(type, blink, true)
}
