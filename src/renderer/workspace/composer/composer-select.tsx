/*
 * Lets the person choose one value from a list and then puts the focus in the message field. The
 * host owns the value: a choice goes out through onChange, and the trigger shows it once the host
 * passes it back.
 */
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/kit/choices/select.tsx'
import { messageField } from '../../foundation/message-field.ts'

interface ComposerSelectProps<Value> {
  label: string
  value: Value
  /**
   * Each value is also the React key of its row, so no two choices may share one.
   */
  choices: readonly { value: Value; label: string; description?: string }[]
  onChange: (value: Value) => void
  disabled: boolean
  align?: 'start' | 'end'
}

/** A quiet select for the composer's bottom row; its list opens upward. */
export function ComposerSelect<Value extends string | number>(props: ComposerSelectProps<Value>) {
  const { label, value, choices, onChange, disabled, align = 'start' } = props
  // The change handler compares with null instead of testing for truth, so a choice of 0 still
  // reaches onChange.
  return (
    <Select
      items={choices}
      value={value}
      disabled={disabled}
      onValueChange={chosen => chosen !== null && onChange(chosen)}
    >
      <SelectTrigger
        variant="ghost"
        size="sm"
        aria-label={label}
        className="shrink-0 gap-1 pr-1.5 pl-2 hover:text-foreground"
      >
        <SelectValue />
      </SelectTrigger>
      <SelectContent
        aria-label={label}
        side="top"
        align={align}
        alignItemWithTrigger={false}
        // Letters typed on the trigger would choose another value.
        finalFocus={messageField}
      >
        {choices.map(choice => (
          <SelectItem key={choice.value} value={choice.value}>
            <span>
              {choice.label}
              {choice.description && (
                <span className="block text-muted-foreground text-xs">{choice.description}</span>
              )}
            </span>
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
