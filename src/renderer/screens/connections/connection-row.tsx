import { type ReactNode, useId } from 'react'
import { StatusText } from '../../foundation/kit/feedback/status-text.tsx'

export interface ConnectionRowProps {
  title: string
  description: string
  status: string
  /** Whether the connection is known to work. */
  good?: boolean
  /** At the right end of the description. */
  action?: ReactNode
  error?: string
  children?: ReactNode
}

/** The frame of every key and service: its name and state, what it is for, its controls, and what went wrong. */
export function ConnectionRow({
  title,
  description,
  status,
  good,
  action,
  error,
  children,
}: ConnectionRowProps) {
  const titleId = useId()
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-3 py-4">
      <div>
        <div className="flex justify-between gap-6">
          <h3 id={titleId} className="shrink-0 font-medium">
            {title}
          </h3>
          <StatusText role="status" good={good}>
            {status}
          </StatusText>
        </div>
        <div className="mt-0.5 flex items-end justify-between gap-6">
          <p className="wrap-anywhere max-w-lg self-start text-muted-foreground text-ui/4.5">{description}</p>
          {action}
        </div>
      </div>
      {children}
      {error && (
        <p role="alert" className="wrap-anywhere select-text text-destructive text-ui/4.5">
          {error}
        </p>
      )}
    </section>
  )
}
