/*
 * Renders the composer's send and stop buttons from props alone. Each swaps its icon for a spinner
 * and refuses clicks while its own request is under way, so one press cannot be repeated before it
 * has been dealt with.
 */
import { ArrowUp, Square } from 'lucide-react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'

interface SendButtonProps {
  /** Makes it a pill with this text in place of the arrow. */
  label?: string
  /** Another button beside it is the next step. */
  quiet: boolean
  pending: boolean
  disabled: boolean
  onClick: () => void
}

export function SendButton({ label, quiet, pending, disabled, onClick }: SendButtonProps) {
  // Shared by both forms below; `as const` keeps the variant and shape as literal types instead of
  // widening them to string.
  const button = {
    variant: quiet ? 'secondary' : 'default',
    shape: 'pill',
    disabled: disabled || pending,
    onClick,
  } as const
  // The text names this form; the icon form needs an `aria-label` instead.
  if (label) {
    return (
      <Button {...button}>
        {pending && <Spinner />}
        {label}
      </Button>
    )
  }
  return (
    <Button {...button} size="icon" aria-label={pending ? 'Starting task' : 'Send message'}>
      {pending ? <Spinner /> : <ArrowUp />}
    </Button>
  )
}

export function StopButton({ interrupting, onClick }: { interrupting?: boolean; onClick?: () => void }) {
  return (
    <Button
      variant="secondary"
      size="icon"
      shape="pill"
      aria-label={interrupting ? 'Stopping' : 'Stop this task'}
      disabled={interrupting}
      onClick={onClick}
    >
      {interrupting ? <Spinner /> : <Square className="size-3 fill-current" />}
    </Button>
  )
}
