/**
 * Draws one round colour button that keeps no state of its own: the caller owns `pressed`, and the
 * `aria-pressed` made from it also switches the ring on.
 */
interface SwatchProps {
  label: string
  color: string
  pressed: boolean
  onPress: () => void
}

/** A colour to choose. The chosen one is ringed. */
export function Swatch({ label, color, pressed, onPress }: SwatchProps) {
  return (
    <button
      type="button"
      aria-label={label}
      aria-pressed={pressed}
      onClick={onPress}
      className="rounded-full border-2 border-transparent p-0.5 hover:border-border aria-pressed:border-primary"
    >
      <span className="block size-5 rounded-full shadow-groove" style={{ backgroundColor: color }} />
    </button>
  )
}
