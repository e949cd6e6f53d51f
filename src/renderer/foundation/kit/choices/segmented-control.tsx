import { SEGMENTED_TRACK, segmentClass } from './segment.tsx'

interface SegmentedControlProps<Value> {
  label: string
  value: Value
  options: readonly { value: Value; label: string }[]
  /** Also called for the option that is chosen already. */
  onChange: (value: Value) => void
}

/** A choice of one among a few, all in view. */
export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { label, value, options, onChange } = props
  return (
    <fieldset aria-label={label} className={SEGMENTED_TRACK}>
      {options.map(option => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          className={segmentClass(option.value === value)}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
