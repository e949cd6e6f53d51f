/*
 * Gives the app's buttons their look, on top of the Base UI button. One table maps variant, size
 * and shape to classes, buttonVariants resolves it and adds the caller's own classes, and Button
 * hands the result to the primitive. A link styled through buttonVariants therefore changes along
 * with the real buttons.
 */
import { Button as Primitive } from '@base-ui/react/button'
import { cva, type VariantProps } from 'class-variance-authority'
import { cn, type Styled } from '../cn.ts'

/**
 * The `disabled:` classes need the real attribute. A button with `focusableWhenDisabled` carries
 * `aria-disabled` instead, so components that set it bring their own `aria-disabled:` classes. An
 * icon with a `size-` class keeps that size, because the svg rules skip it.
 */
const variants = cva(
  [
    'inline-flex shrink-0 cursor-pointer select-none items-center justify-center gap-1.5 whitespace-nowrap',
    'rounded-md font-medium text-sm transition-[color,background-color,opacity]',
    'active:not-aria-[haspopup]:translate-y-px disabled:pointer-events-none disabled:opacity-50',
    'aria-invalid:ring-3 aria-invalid:ring-destructive/30',
    "[&_svg:not([class*='size-'])]:size-4 [&_svg]:pointer-events-none [&_svg]:shrink-0",
  ],
  {
    variants: {
      variant: {
        // At half opacity the primary fill stays too close to its enabled look, so it gives way altogether.
        default:
          'bg-primary text-primary-foreground hover:bg-primary/80 disabled:bg-muted disabled:text-muted-foreground disabled:opacity-100',
        outline:
          'bg-card text-foreground shadow-raised hover:bg-accent aria-expanded:bg-accent dark:hover:bg-muted',
        secondary: 'bg-secondary text-foreground hover:bg-secondary/80 aria-expanded:bg-secondary',
        ghost: 'hover:bg-muted hover:text-foreground aria-expanded:bg-muted aria-expanded:text-foreground',
        destructive:
          'bg-destructive/10 text-destructive hover:bg-destructive/14 focus-visible:outline-destructive/40',
        link: 'text-primary underline-offset-4 outline-offset-2 hover:underline',
      },
      size: {
        default: 'h-8 px-3',
        xs: "h-6 gap-1 rounded-sm px-2 text-xs [&_svg:not([class*='size-'])]:size-3",
        sm: 'h-7 rounded-sm px-2.5',
        lg: 'h-10 px-4',
        icon: 'size-8',
        'icon-xs': "size-6 rounded-sm [&_svg:not([class*='size-'])]:size-3",
        'icon-sm': 'size-7 rounded-sm',
        'icon-lg': 'size-10',
      },
      shape: {
        default: 'in-data-[slot=button-group]:rounded-md',
        pill: 'rounded-full',
      },
    },
    defaultVariants: { variant: 'default', size: 'default', shape: 'default' },
  },
)

/**
 * Each choice may be left out, and `defaultVariants` then fills it in.
 */
type ButtonLook = VariantProps<typeof variants> & { className?: string }

/** The classes alone, for a link that is to look like a button. */
export const buttonVariants = ({ className, ...look }: ButtonLook = {}): string =>
  cn(variants(look), className)

export type ButtonProps = Styled<Primitive.Props> & ButtonLook

export function Button({ variant, size, shape, className, ...props }: ButtonProps) {
  // The look props were taken out above, so they do not reach the primitive as attributes. The
  // rest is spread last and can replace `data-slot`.
  return (
    <Primitive
      data-slot="button"
      className={buttonVariants({ variant, size, shape, className })}
      {...props}
    />
  )
}
