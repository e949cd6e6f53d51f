import { LoaderCircle, type LucideProps } from 'lucide-react'
import { cn } from '../cn.ts'

/** With an `aria-label` it tells assistive technology what is awaited; without one it is decoration. */
export function Spinner({ className, ...props }: LucideProps) {
  const role = props['aria-label'] ? { role: 'img' } : {}
  return <LoaderCircle className={cn('size-4 animate-spin', className)} {...role} {...props} />
}
