import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

/**
 * A box whose content scrolls, also for somebody without a pointer. Round the corners of a box around it, never its
 * own: without a graphics card, masking a scrolling layer was measured to cost 30 ms a frame instead of 1.
 */
export function ScrollBox({ className, ...props }: ComponentProps<'div'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll only what has the focus.
  return <div tabIndex={0} className={cn('overflow-auto -outline-offset-3', className)} {...props} />
}
