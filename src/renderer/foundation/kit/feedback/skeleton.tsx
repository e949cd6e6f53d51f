import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

const VARIANTS = {
  shimmer: 'shimmer h-3 w-full rounded-full bg-muted/70',
  pulse: 'rounded-md bg-muted motion-safe:animate-pulse',
}

type SkeletonProps = ComponentProps<'div'> & { variant?: keyof typeof VARIANTS }

/** Holds the place of what is still loading; give it that thing's shape. */
export function Skeleton({ variant = 'shimmer', className, ...props }: SkeletonProps) {
  return <div aria-hidden data-slot="skeleton" className={cn(VARIANTS[variant], className)} {...props} />
}
