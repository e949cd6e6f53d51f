import { cn } from '../cn.ts'
import { DIMS_WHILE_SAVING } from './dims-while-saving.ts'

interface SwatchProps {
  label: string
  color: string
  pressed: boolean
  disabled?: boolean
  onPress: () => void
}

/** A colour to choose. The chosen one is ringed. */
export function Swatch({ label, color, pressed, disabled, onPress }: SwatchProps) {
  return (
    <button
      type="button"
      aria-label={label}
      aria-pressed={pressed}
      aria-disabled={disabled}
      onClick={() => disabled || onPress()}
      className={cn(
        'rounded-full border-2 border-transparent p-0.5 hover:border-border aria-pressed:border-primary',
        DIMS_WHILE_SAVING,
      )}
    >
      <span className="block size-5 rounded-full shadow-groove" style={{ backgroundColor: color }} />
    </button>
  )
}
