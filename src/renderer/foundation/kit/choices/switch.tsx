/*
 * Dresses Base UI's switch as a track with a sliding thumb; both take their look from the data
 * attributes that the primitive sets, so no state is kept here.
 */
import { Switch as Primitive } from '@base-ui/react/switch'
import { cn, type Styled } from '../cn.ts'

export function Switch({ className, ...props }: Styled<Primitive.Root.Props>) {
  // The thumb's travel follows from the sizes: 40 px of track less 4 px of padding and 20 px of
  // thumb leaves 16 px, `translate-x-4`.
  return (
    <Primitive.Root
      data-slot="switch"
      className={cn(
        'inline-flex h-6 w-10 shrink-0 cursor-pointer rounded-full bg-accent p-0.5 shadow-groove',
        'data-disabled:cursor-not-allowed data-checked:bg-primary data-disabled:opacity-60 data-checked:shadow-none',
        // It dims late, or every save of a few milliseconds would make it flicker.
        'transition-[background-color,opacity] data-disabled:[transition-delay:0s,200ms]',
        className,
      )}
      {...props}
    >
      <Primitive.Thumb className="size-5 rounded-full bg-white shadow-raised transition-[translate] duration-200 data-checked:translate-x-4" />
    </Primitive.Root>
  )
}
