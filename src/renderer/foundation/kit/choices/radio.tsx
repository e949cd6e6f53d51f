import { Radio as Primitive } from '@base-ui/react/radio'
import { cn, type Styled } from '../cn.ts'

export { RadioGroup } from '@base-ui/react/radio-group'

/** One choice of a `RadioGroup`, named by its content. It has no look of its own; `data-checked` marks the chosen one. */
export function Radio({ className, ...props }: Styled<Primitive.Root.Props>) {
  return (
    <Primitive.Root data-slot="radio" className={cn('group/radio cursor-pointer', className)} {...props} />
  )
}

/** Goes inside a `Radio`, and is filled while that is chosen. */
export function RadioDot() {
  return (
    <span className="grid size-4.5 shrink-0 place-items-center rounded-full border border-muted-foreground/50 transition-colors group-data-checked/radio:border-primary group-data-checked/radio:bg-primary">
      <Primitive.Indicator className="size-1.5 rounded-full bg-primary-foreground" />
    </span>
  )
}
