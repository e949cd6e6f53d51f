import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn.ts'

/** A raised surface whose children are its rows, with a hairline between them. */
export function Card({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="card"
      className={cn('divide-y rounded-lg bg-card px-4 shadow-sm', className)}
      {...props}
    />
  )
}

interface CardHeaderProps {
  title: string
  description?: string
  /** For a field that the description explains. */
  descriptionId?: string
  action?: ReactNode
  /** What belongs to the header and not to a row below it. */
  children?: ReactNode
}

/** The first row of a card that has a name. */
export function CardHeader({ title, description, descriptionId, action, children }: CardHeaderProps) {
  return (
    <div className="flex flex-col gap-3 py-4">
      <div className="flex items-center justify-between gap-6">
        <div className="min-w-0">
          <h2 className="font-semibold">{title}</h2>
          {description && (
            <p id={descriptionId} className="mt-0.5 text-muted-foreground text-ui/4.5">
              {description}
            </p>
          )}
        </div>
        {action}
      </div>
      {children}
    </div>
  )
}
