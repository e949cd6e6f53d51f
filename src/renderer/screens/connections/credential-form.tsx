/*
 * Shows a masked field with a save button and, if the caller passes them, buttons to test and
 * remove. The text belongs to the caller, while the mutations come in as actions whose pending
 * state drives the buttons. What is judged and saved is the trimmed text, not the raw field.
 */
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { Input } from '../../foundation/kit/fields/input.tsx'

/**
 * Counted after trimming: 19 characters and a space still count as 19, so saving stays off.
 */
const MIN_CREDENTIAL_LENGTH = 20

interface Action<Input = void> {
  call: { mutate: (input: Input) => void; isPending: boolean }
  label: string
  pendingLabel: string
}

interface CredentialFormProps {
  label: string
  placeholder: string
  value: string
  onChange: (value: string) => void
  save: Action<string>
  /**
   * `false` is allowed so that a caller can write `condition && { … }`.
   */
  test?: Action | false
  remove?: Action | false
  /** Says why a key that is too short cannot be saved. */
  explainsLength?: boolean
}

/** The field into which a key or token is pasted, with what can be done about it. */
export function CredentialForm(props: CredentialFormProps) {
  const { label, placeholder, value, onChange, save, test, remove, explainsLength = true } = props
  const credential = value.trim()
  const tooShort = credential.length < MIN_CREDENTIAL_LENGTH
  // One running action disables all the buttons, so a key can't be removed or tested while another
  // is being saved.
  const busy = [save, test, remove].some(action => action !== false && action?.call.isPending)
  // `never` lets this take both the save action, which needs a string, and the others, which need
  // nothing.
  const button = ({ call, label, pendingLabel }: Action<never>) => ({
    children: label,
    busyLabel: pendingLabel,
    busy: call.isPending,
    disabled: busy,
    className: 'h-9',
  })

  return (
    <>
      <form
        className="flex gap-2"
        onSubmit={event => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          if (!tooShort && !busy) save.call.mutate(credential)
        }}
      >
        <Input
          type="password"
          aria-label={label}
          placeholder={placeholder}
          autoComplete="off"
          spellCheck={false}
          className="font-mono md:text-ui"
          value={value}
          onChange={event => onChange(event.target.value)}
        />
        <BusyButton type="submit" {...button(save)} disabled={busy || tooShort} />
        {test && <BusyButton variant="outline" {...button(test)} onClick={() => test.call.mutate()} />}
        {remove && <BusyButton variant="outline" {...button(remove)} onClick={() => remove.call.mutate()} />}
      </form>
      {explainsLength && credential && tooShort && (
        <p className="text-muted-foreground text-ui/4.5">
          Keys are at least {MIN_CREDENTIAL_LENGTH} characters — {save.label} enables once the whole key is
          pasted.
        </p>
      )}
    </>
  )
}
