import { type KeyboardEvent, memo, type ReactNode, useEffect, useRef } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Textarea } from '../../foundation/kit/fields/textarea.tsx'
import { writeString } from '../../foundation/storage/index.ts'
import { DictationControl } from '../dictation/dictation-control.tsx'
import { useDictation } from '../dictation/use-dictation.ts'
import { AttachmentChips } from './attachment-chips.tsx'
import { readDraft, type Submit, submitDraft, useDraft } from './draft.ts'
import { withTranscript } from './draft-text.ts'
import { type ModelChoice, ModelTierControl } from './model-tier-control.tsx'
import { type ComposerOptions, ComposerOptionsMenu } from './options-menu.tsx'
import { SendButton, StopButton } from './send-buttons.tsx'
import { StarterList } from './starter-list.tsx'
import { useStarters } from './use-starters.ts'

const MAX_ROWS = 10

interface ComposerProps extends ComposerOptions, ModelChoice {
  draftKey: string
  minRows: number
  placeholder?: string
  attachments: readonly ArtifactRef[]
  onRemoveAttachment: (artifactId: string) => void
  /** The host's own controls for the bottom row. */
  contextControls?: ReactNode
  sendLabel?: string
  /** The host is sending a message or starting a task. */
  pending: boolean
  onSubmit: Submit
  running?: boolean
  interrupting?: boolean
  onInterrupt?: () => void
}

/** The one message field. It takes the focus when it appears; its host keeps the attachments and does the sending. */
export const Composer = memo(function Composer(props: ComposerProps) {
  const { draftKey, attachments, pending, onSubmit, running, placeholder = COPY.home.placeholder } = props
  const field = useRef<HTMLTextAreaElement>(null)
  const text = useDraft(draftKey)
  const setText = (next: string) => writeString(draftKey, next)
  const hasMessage = text.trim() !== '' || attachments.length > 0

  useEffect(() => {
    const end = field.current?.value.length ?? 0
    field.current?.focus()
    field.current?.setSelectionRange(end, end)
  }, [])

  async function submit(): Promise<void> {
    if (hasMessage && !pending && (await submitDraft(draftKey, onSubmit))) field.current?.focus()
  }

  const starters = useStarters(text, prompt => {
    setText(prompt)
    field.current?.focus()
  })
  const startersOpen = starters.rows.length > 0

  const dictation = useDictation({
    disabled: pending,
    async onTranscript(transcript, sendNow) {
      setText(withTranscript(readDraft(draftKey), transcript))
      if (sendNow && !pending) await submitDraft(draftKey, onSubmit)
    },
  })
  const dictating = dictation.state.phase !== 'idle'

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return
    if (starters.takeKey(event)) {
      event.preventDefault()
    } else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      submit()
    }
  }

  return (
    <div className="relative rounded-xl bg-card shadow-md ring-primary/15 transition-shadow has-[textarea:focus]:ring">
      {attachments.length > 0 && (
        <AttachmentChips attachments={attachments} onRemove={props.onRemoveAttachment} />
      )}
      {startersOpen && <StarterList {...starters} />}
      <Textarea
        ref={field}
        aria-label={`Message ${BRAND.name}`}
        aria-controls={startersOpen ? starters.id : undefined}
        aria-activedescendant={startersOpen ? starters.rowId(starters.highlighted) : undefined}
        placeholder={placeholder}
        value={text}
        minRows={props.minRows}
        maxRows={MAX_ROWS}
        cacheMeasurements
        onChange={event => setText(event.target.value)}
        onKeyDown={onKeyDown}
        className="min-h-0 rounded-none bg-transparent px-4 pt-3.5 pb-1 leading-5 shadow-none outline-none"
      />
      {dictation.error && (
        <p role="alert" className="px-4 pt-1 text-destructive text-xs">
          {dictation.error}
        </p>
      )}
      <div className="flex flex-wrap items-center gap-1 p-2 pt-1.5 text-muted-foreground">
        <ComposerOptionsMenu {...props} disabled={pending || dictating} />
        {props.contextControls}
        <div className="ml-auto flex min-w-0 items-center gap-1">
          <ModelTierControl {...props} disabled={dictating} />
          <DictationControl {...dictation} disabled={pending} />
          {running && <StopButton interrupting={props.interrupting} onClick={props.onInterrupt} />}
          {(!running || hasMessage) && (
            <SendButton
              label={props.sendLabel}
              quiet={dictating}
              pending={pending}
              disabled={!hasMessage}
              onClick={submit}
            />
          )}
        </div>
      </div>
    </div>
  )
})
