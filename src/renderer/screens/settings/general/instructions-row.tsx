import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { COPY } from '../../../foundation/copy/index.ts'
import { Textarea } from '../../../foundation/kit/fields/textarea.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'

const { title, description, placeholder } = COPY.customize.sections.settings.rows.instructions
const MAX_LENGTH = 20_000

/** The standing instructions. They are saved when the person leaves the field. */
export function InstructionsRow({
  stored,
  onSave,
}: {
  stored: string
  onSave: (instructions: string) => void
}) {
  const [draft, setDraft] = useState(stored)
  const field = useRef<HTMLTextAreaElement>(null)
  const save = () => draft !== stored && onSave(draft)

  // A shortcut can change the screen while the field has the focus, and a removed field gets no blur event.
  const saveOnRemoval = useEffectEvent(save)
  useLayoutEffect(() => {
    const element = field.current
    return () => {
      if (element === document.activeElement) saveOnRemoval()
    }
  }, [])

  return (
    <SettingsRow
      title={title}
      description={description}
      note={
        <Textarea
          ref={field}
          aria-label={title}
          placeholder={placeholder}
          minRows={2}
          maxRows={8}
          maxLength={MAX_LENGTH}
          value={draft}
          onChange={event => setDraft(event.target.value)}
          onBlur={save}
          onKeyDown={event => {
            if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
            event.preventDefault()
            event.currentTarget.blur()
          }}
        />
      }
    />
  )
}
