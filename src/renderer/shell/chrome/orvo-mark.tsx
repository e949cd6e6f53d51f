/**
 * Draws the mark as one wave stroked twice, the lower one thinner and fainter; the wave is
 * relative, so each path sets only its start.
 */
const WAVE = 'q2.25 2.7 4.5 0t4.5 0q2.1 2.7 4.2 0'

export function OrvoMark({ className }: { className?: string }) {
  return (
    <svg
      aria-hidden
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeLinecap="round"
      className={className}
    >
      <path d={`M5.4 11${WAVE}`} strokeWidth={1.9} />
      <path d={`M5.4 13.7${WAVE}`} strokeWidth={1.1} opacity={0.3} />
    </svg>
  )
}
