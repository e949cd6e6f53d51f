import type { ComponentProps } from 'react'
import { cn } from '../../foundation/kit/cn.ts'

/** One row of a turn. A row whose content draws nothing leaves no gap. */
export function TurnFrame({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('min-w-0 px-6 empty:hidden', className)} {...props} />
}
