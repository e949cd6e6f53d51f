import { Input as Primitive } from '@base-ui/react/input'
import { cn, type Styled } from '../cn.ts'

/** The recessed look of both text fields. The groove gives way to the focus ring, so there is one edge only. */
export const FIELD = [
  'w-full min-w-0 rounded-md bg-input px-3 text-base text-foreground shadow-groove md:text-sm',
  'focus-visible:shadow-none aria-invalid:shadow-none aria-invalid:ring-3 aria-invalid:ring-destructive/30',
  'disabled:pointer-events-none disabled:cursor-not-allowed disabled:opacity-50',
]

export function Input({ className, ...props }: Styled<Primitive.Props>) {
  return (
    <Primitive
      data-slot="input"
      dir="auto"
      className={cn(FIELD, 'h-9 file:inline-flex file:h-7 file:border-0 file:font-medium', className)}
      {...props}
    />
  )
}
