import { cn } from '../cn.ts'

const EDGES = { top: 'top-0 bg-linear-to-b', bottom: 'bottom-0 bg-linear-to-t' }

/** Fades scrolling content out where the edge of its box would cut through a line. `className` gives its height. */
export function EdgeFade({ edge, className }: { edge: keyof typeof EDGES; className: string }) {
  return <div className={cn('pointer-events-none sticky from-background', EDGES[edge], className)} />
}
