import { useEffect, useRef } from 'react'
import { useNativeOverlayActive } from '../../foundation/kit/popups/native-overlay.tsx'
import { mutatePath } from '../../foundation/link/index.ts'

/** The browser may have gone, or the window be larger than a view can be: the view then stays as it was. */
const ignoreFailure = () => {}

/** Holds the place of the web page, and keeps the main process's view on it for as long as nothing has to cover it. */
export function PagePlaceholder({ threadId }: { threadId: string }) {
  const placeholder = useRef<HTMLButtonElement>(null)
  const covered = useNativeOverlayActive()

  useEffect(() => {
    if (!placeholder.current) return
    return trackBounds(placeholder.current, bounds => {
      mutatePath('browser.setBounds', { threadId, ...bounds }).catch(ignoreFailure)
    })
  }, [threadId])

  useEffect(() => {
    const setVisible = (visible: boolean) =>
      void mutatePath('browser.setVisible', { threadId, visible }).catch(ignoreFailure)
    setVisible(!covered)
    return () => setVisible(false)
  }, [threadId, covered])

  // The view has square corners, so it stays clear of the card's round ones.
  return (
    <button
      ref={placeholder}
      type="button"
      aria-label="Web page"
      className="mb-2 flex-1 bg-card"
      onClick={event => focusView(event.currentTarget)}
      // Enter counts on release, as the space bar does: held a little long, it would go on in the page and send a form.
      onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
      onKeyUp={event => event.key === 'Enter' && event.currentTarget.click()}
    />
  )
}

/** The view lies over its placeholder, and would take every further Tab: so it gets the keyboard only when asked to. */
function focusView(placeholder: Element): void {
  const { x, y, width, height } = placeholder.getBoundingClientRect()
  const view = document.elementFromPoint(x + width / 2, y + height / 2)
  if (view instanceof HTMLElement) view.focus()
}

type Bounds = Record<'x' | 'y' | 'width' | 'height', number>

/** Reports the element's place in whole pixels, at once and whenever it changes. Returns the function that stops. */
function trackBounds(element: HTMLElement, onChange: (bounds: Bounds) => void): () => void {
  let reported = ''
  function measure(): void {
    const { x, y, width, height } = element.getBoundingClientRect()
    if (width < 1 || height < 1) return
    const bounds = {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.round(width),
      height: Math.round(height),
    }
    if (JSON.stringify(bounds) === reported) return
    reported = JSON.stringify(bounds)
    onChange(bounds)
  }
  function onScroll({ target }: Event): void {
    if (!(target instanceof Element) || target.contains(element)) measure()
  }

  const resizes = new ResizeObserver(measure)
  resizes.observe(element)
  window.addEventListener('resize', measure)
  window.addEventListener('scroll', onScroll, true)
  measure()
  return () => {
    resizes.disconnect()
    window.removeEventListener('resize', measure)
    window.removeEventListener('scroll', onScroll, true)
  }
}
