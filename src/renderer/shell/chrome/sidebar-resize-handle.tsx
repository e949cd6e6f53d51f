/*
 * Resizes the sidebar by pointer or arrow keys, and closes it when it is dragged far to the left.
 * A drag runs from pointer down to the loss of the capture. In between, the width goes straight to
 * a CSS variable, and only the end commits it.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useRef } from 'react'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { clampSidebarWidth, SIDEBAR_MAX_PX, SIDEBAR_MIN_PX } from './use-sidebar-width.ts'

/** Dragged this far to the left, the sidebar closes. */
const SIDEBAR_COLLAPSE_THRESHOLD_PX = SIDEBAR_MIN_PX / 2

const KEY_STEPS: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 }

interface ResizeHandleProps {
  width: number
  onCommit: (width: number) => void
  /** The element whose `--sidebar-width` the sidebar follows. */
  providerRef: RefObject<HTMLElement | null>
}

export function SidebarResizeHandle({ width, onCommit, providerRef }: ResizeHandleProps) {
  const { open, setOpen } = useSidebar()
  /** Where the dragged edge is; null between drags. */
  const edge = useRef<number | null>(null)
  // Written to the DOM and not to state, so that a drag re-renders nothing.
  const showWidth = (px: number) => providerRef.current?.style.setProperty('--sidebar-width', `${px}px`)

  function startDrag(event: PointerEvent): void {
    event.preventDefault()
    getSelection()?.removeAllRanges()
    // With the capture, moves keep coming after the pointer has left the thin handle.
    event.currentTarget.setPointerCapture(event.pointerId)
    providerRef.current?.setAttribute('data-resizing', 'true')
    edge.current = width
  }

  function drag({ clientX }: PointerEvent): void {
    if (edge.current === null) return
    // Kept unclamped, since a clamped edge never falls below 220 and could not show a wish to
    // close. At 150 the sidebar stays open at 220; at 100 it is under the threshold of 110 and
    // closes.
    edge.current = clientX
    showWidth(clampSidebarWidth(clientX))
    setOpen(clientX > SIDEBAR_COLLAPSE_THRESHOLD_PX)
  }

  function endDrag(): void {
    if (edge.current === null) return
    // The commit clamps, so a drag that ends at 400 is kept as 360. One that closes the sidebar
    // brings back the earlier width for the next opening.
    if (edge.current > SIDEBAR_COLLAPSE_THRESHOLD_PX) onCommit(edge.current)
    else showWidth(width)
    providerRef.current?.removeAttribute('data-resizing')
    edge.current = null
  }

  function step({ key, metaKey, ctrlKey }: KeyboardEvent): void {
    const change = KEY_STEPS[key]
    // Keys without an entry give undefined and do nothing. Steps past a limit are clamped by the
    // commit.
    if (change && !metaKey && !ctrlKey) onCommit(width + change)
  }

  return (
    <hr
      aria-label="Resize sidebar"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={SIDEBAR_MIN_PX}
      aria-valuemax={SIDEBAR_MAX_PX}
      aria-hidden={!open}
      tabIndex={open ? 0 : -1}
      data-slot="sidebar-resize-handle"
      className="window-no-drag -outline-offset-3 relative z-20 my-2 -mr-2 h-auto w-2 shrink-0 cursor-ew-resize touch-none rounded-full border-0 aria-hidden:pointer-events-none"
      onPointerDown={startDrag}
      onPointerMove={drag}
      onLostPointerCapture={endDrag}
      onKeyDown={step}
    />
  )
}
