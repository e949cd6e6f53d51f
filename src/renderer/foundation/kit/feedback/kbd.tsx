import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

export function Kbd({ className, ...props }: ComponentProps<'kbd'>) {
  return (
    <kbd
      data-slot="kbd"
      className={cn(
        // 20 px and not less: "⌘" and "⇧" come from a fallback face that is wider than the digits.
        'pointer-events-none inline-flex h-5 min-w-5 select-none items-center justify-center rounded-sm px-1',
        'bg-muted font-mono font-normal text-2xs text-muted-foreground tabular-nums',
        className,
      )}
      {...props}
    />
  )
}

const CAP_SIZES: Record<string, string> = {
  '⌘': 'text-xs leading-none',
  '⇧': 'text-xs leading-none',
  Ctrl: 'text-[8px] leading-none tracking-tight',
}

/** The caps of one chord. */
export function KbdGroup({ keys, className }: { keys: readonly string[]; className?: string }) {
  return (
    <span className={cn('inline-flex shrink-0 items-center gap-px', className)}>
      {keys.map((key, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a chord's caps never move, and one may come twice.
        <Kbd key={`${position}-${key}`} className={CAP_SIZES[key]}>
          {key}
        </Kbd>
      ))}
    </span>
  )
}
