import type { ComponentProps } from 'react'

/** A few words in place of a control, where there is nothing to change. `good` puts a green dot before them. */
export function StatusText({ good, children, ...props }: ComponentProps<'span'> & { good?: boolean }) {
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5 text-muted-foreground text-ui" {...props}>
      {good && <span className="size-1.5 shrink-0 rounded-full bg-success" />}
      <span className="truncate">{children}</span>
    </span>
  )
}
