import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { COPY } from '../../../foundation/copy/index.ts'
import { Textarea } from '../../../foundation/kit/fields/textarea.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'

const { title, description, placeholder } = COPY.customize.sections.settings.rows.instructions
const MAX_LENGTH = 20_000
const TYPING_PAUSE_MS = 500

/** The standing instructions. They are saved in a pause of typing, and when the person leaves the field. */
export function InstructionsRow({
  stored,
  onSave,
}: {
  stored: string
  onSave: (instructions: string) => void
}) {
  // Until something is typed. After that it shows what was typed, also when that could not be saved.
  const [typed, setTyped] = useState<string>()
  const save = () => typed !== undefined && typed !== stored && onSave(typed)

  const saveTyped = useEffectEvent(save)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every key begins the pause anew.
  useEffect(() => {
    const pause = setTimeout(saveTyped, TYPING_PAUSE_MS)
    return () => clearTimeout(pause)
  }, [typed])

  // A shortcut can change the screen in the middle of typing, and a removed field gets no blur event.
  useLayoutEffect(() => () => void saveTyped(), [])

  return (
    <SettingsRow
      title={title}
      description={description}
      note={
        <Textarea
          aria-label={title}
          placeholder={placeholder}
          minRows={2}
          maxRows={8}
          maxLength={MAX_LENGTH}
          value={typed ?? stored}
          onChange={event => setTyped(event.target.value)}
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
