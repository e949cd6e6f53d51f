import type { ComponentProps, CSSProperties } from 'react'
import { cn } from '../cn.ts'

interface SliderProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  value: number
  /** It always begins at 0. */
  max: number
  /** With every move. */
  onChange: (value: number) => void
  /** When the person lets go, whether or not the value has changed. */
  onCommit: () => void
}

export function Slider({ value, max, onChange, onCommit, className, ...props }: SliderProps) {
  return (
    <input
      type="range"
      data-slot="slider"
      min={0}
      max={max}
      value={value}
      onChange={event => onChange(event.target.valueAsNumber)}
      onPointerUp={onCommit}
      onPointerCancel={onCommit}
      onKeyUp={onCommit}
      onBlur={onCommit}
      style={{ '--filled': `${(value / max) * 100}%` } as CSSProperties}
      className={cn('slider', className)}
      {...props}
    />
  )
}
