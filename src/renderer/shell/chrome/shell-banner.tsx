/*
 * Draws a banner with a message and one button, and leaves the state and the action to its caller.
 */
import type { ReactNode } from 'react'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'

interface ShellBannerProps {
  children: ReactNode
  label: string
  busyLabel: string
  /**
   * The storage banner keeps this true even after success, as the application is then about to
   * end.
   */
  busy: boolean
  onPress: () => void
}

/** Stands above every screen: what is wrong with the application itself, and the way on. */
export function ShellBanner({ children, label, busyLabel, busy, onPress }: ShellBannerProps) {
  // The alert role makes screen readers announce the banner as it appears, so callers render it
  // only while something is wrong.
  return (
    <div
      role="alert"
      className="mb-2 flex shrink-0 items-center justify-center gap-3 rounded-lg bg-destructive/8 px-3 py-2"
    >
      <p className="font-medium text-destructive text-ui">{children}</p>
      <BusyButton
        variant="outline"
        size="sm"
        shape="pill"
        className="text-xs"
        onClick={onPress}
        busy={busy}
        busyLabel={busyLabel}
      >
        {label}
      </BusyButton>
    </div>
  )
}
