/**
 * Renders a number small and muted, in digits of equal width.
 */
export function Count({ value }: { value: number }) {
  return <span className="font-mono font-normal text-muted-foreground text-xs tabular-nums">{value}</span>
}
