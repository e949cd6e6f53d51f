import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../buttons/button.tsx'
import { cn } from '../cn.ts'

interface ErrorBannerProps {
  /** A plain sentence for a person. */
  title: string
  /** Why, in another such sentence. */
  reason?: string
  /** The failure's own message, folded away. */
  detail?: string | null
  onRetry?: () => void
  retryLabel?: string
  /** Stands after the retry button; a small ghost pill as a rule. */
  action?: ReactNode
  className?: string
}

/** The interface's one shape for a failure. */
export function ErrorBanner({
  title,
  reason,
  detail,
  onRetry,
  retryLabel = 'Try again',
  action,
  className,
}: ErrorBannerProps) {
  return (
    <div
      role="alert"
      className={cn(
        'flex flex-col gap-1.5 rounded-lg bg-destructive/8 px-3 py-2.5 text-destructive text-ui',
        className,
      )}
    >
      <p className="wrap-anywhere select-text font-medium">{title}</p>
      {reason && <p className="wrap-anywhere select-text">{reason}</p>}
      {detail && (
        <details className="group text-xs">
          <summary className="flex w-fit items-center gap-1 rounded-sm">
            Details
            <ChevronRight className="size-3 transition-[rotate] duration-200 group-open:rotate-90" />
          </summary>
          <p className="wrap-anywhere mt-1 max-h-40 select-text overflow-y-auto whitespace-pre-wrap font-mono">
            {detail}
          </p>
        </details>
      )}
      {(onRetry || action) && (
        <div className="mt-0.5 flex items-center gap-1.5">
          {onRetry && (
            <Button
              type="button"
              variant="outline"
              size="sm"
              shape="pill"
              className="text-xs"
              onClick={() => onRetry()}
            >
              {retryLabel}
            </Button>
          )}
          {action}
        </div>
      )}
    </div>
  )
}
