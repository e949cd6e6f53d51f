import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

/** A box whose content scrolls, also for somebody without a pointer. */
export function ScrollBox({ className, ...props }: ComponentProps<'div'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll only what has the focus.
  return <div tabIndex={0} className={cn('overflow-auto -outline-offset-3', className)} {...props} />
}
