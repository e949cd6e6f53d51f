import type { ReactNode } from 'react'
import { cn } from '../cn.ts'
import { Button, type ButtonProps } from './button.tsx'

interface BusyButtonProps extends ButtonProps {
  /** While true the button is disabled and shows `busyLabel`. */
  busy?: boolean
  busyLabel?: ReactNode
}

const LABEL = 'col-start-1 row-start-1 flex items-center justify-center gap-[inherit]'

/**
 * A button for an action that takes a moment. It is as wide as the longer of its two labels, so nothing beside it
 * moves, and it keeps the focus while disabled, so that somebody at the keyboard does not lose their place.
 */
export function BusyButton({ busy, busyLabel, disabled, className, children, ...props }: BusyButtonProps) {
  const filled = (props.variant ?? 'default') === 'default'
  return (
    <Button
      disabled={busy || disabled}
      focusableWhenDisabled
      className={cn(
        'inline-grid aria-disabled:pointer-events-none',
        filled ? 'aria-disabled:bg-muted aria-disabled:text-muted-foreground' : 'aria-disabled:opacity-50',
        className,
      )}
      {...props}
    >
      <span className={cn(LABEL, busy && !!busyLabel && 'invisible')}>{children}</span>
      {busyLabel && <span className={cn(LABEL, !busy && 'invisible')}>{busyLabel}</span>}
    </Button>
  )
}
