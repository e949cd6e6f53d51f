import { type ClassNameValue, extendTailwindMerge } from 'tailwind-merge'

// Without these it would take `text-ui` and `shadow-raised` for colours, and drop them beside a real one.
const merge = extendTailwindMerge({
  extend: { theme: { text: ['2xs', 'ui'], shadow: ['raised', 'groove'] } },
})

/** Joins class lists; where two set the same property, the later one wins. */
export const cn = (...classes: ClassNameValue[]): string => merge(...classes)

/** A primitive's props with `className` as plain text: Base UI would also take a function of its state. */
export type Styled<Props> = Omit<Props, 'className'> & { className?: string }
