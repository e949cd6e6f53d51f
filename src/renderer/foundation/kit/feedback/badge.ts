import { cva } from 'class-variance-authority'

/** A badge is no component: draw an inline element with these classes and `data-slot="badge"`. */
export const badgeVariants = cva(
  'inline-flex h-5 w-fit shrink-0 items-center gap-1 whitespace-nowrap rounded-full px-2 font-medium text-xs [&>svg]:size-3',
  {
    variants: {
      variant: {
        default: 'bg-primary text-primary-foreground [a&]:hover:bg-primary/90',
        secondary: 'bg-secondary text-foreground [&>svg]:text-muted-foreground [a&]:hover:bg-secondary/90',
        // The dark scheme's red is too light for white text at full strength.
        destructive: 'bg-destructive text-white dark:bg-destructive/35 [a&]:hover:bg-destructive/90',
        outline: 'border text-foreground [a&]:hover:bg-accent',
        red: 'bg-red-500/10 text-red-700 dark:text-red-300',
        orange: 'bg-orange-500/10 text-orange-800 dark:text-orange-300',
        amber: 'bg-amber-500/15 text-amber-800 dark:text-amber-300',
        yellow: 'bg-yellow-500/15 text-yellow-800 dark:text-yellow-300',
        lime: 'bg-lime-500/15 text-lime-800 dark:text-lime-300',
        green: 'bg-green-500/10 text-green-800 dark:text-green-300',
        emerald: 'bg-emerald-500/10 text-emerald-700 dark:text-emerald-300',
        teal: 'bg-teal-500/10 text-teal-700 dark:text-teal-300',
        cyan: 'bg-cyan-500/10 text-cyan-700 dark:text-cyan-300',
        sky: 'bg-sky-500/10 text-sky-700 dark:text-sky-300',
        blue: 'bg-blue-500/10 text-blue-700 dark:text-blue-300',
        indigo: 'bg-indigo-500/10 text-indigo-700 dark:text-indigo-300',
        violet: 'bg-violet-500/10 text-violet-700 dark:text-violet-300',
        purple: 'bg-purple-500/10 text-purple-700 dark:text-purple-300',
        fuchsia: 'bg-fuchsia-500/10 text-fuchsia-700 dark:text-fuchsia-300',
        pink: 'bg-pink-500/10 text-pink-700 dark:text-pink-300',
        rose: 'bg-rose-500/10 text-rose-700 dark:text-rose-300',
        gray: 'bg-gray-500/10 text-gray-700 dark:text-gray-300',
      },
    },
    defaultVariants: { variant: 'default' },
  },
)
