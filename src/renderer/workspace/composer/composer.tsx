import { type KeyboardEvent, memo, type ReactNode, useEffect, useRef } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Textarea } from '../../foundation/kit/fields/textarea.tsx'
import { MESSAGE_FIELD_ID, returnToMessageField } from '../../foundation/message-field.ts'
import { writeString } from '../../foundation/storage/index.ts'
import { DictationControl } from '../dictation/dictation-control.tsx'
import { useDictation } from '../dictation/use-dictation.ts'
import { AttachmentChips } from './attachment-chips.tsx'
import { excessOf } from './composed-message.ts'
import { readDraft, type Submit, submitDraft, useDraft } from './draft.ts'
import { withoutSubmitted, withTranscript } from './draft-text.ts'
import { type ModelChoice, ModelTierControl } from './model-tier-control.tsx'
import { type ComposerOptions, ComposerOptionsMenu } from './options-menu.tsx'
import { SendButton, StopButton } from './send-buttons.tsx'
import { StarterList } from './starter-list.tsx'
import { useStarters } from './use-starters.ts'

const MAX_ROWS = 10

interface ComposerProps extends ComposerOptions, ModelChoice {
  draftKey: string
  minRows: number
  /** Where the caret stands when the composer appears; by default at the text's end. */
  caret?: number
  placeholder?: string
  attachments: readonly ArtifactRef[]
  onRemoveAttachment: (artifactId: string) => void
  /** Nothing is sent meanwhile: the message would go without them. */
  attachmentsArriving: boolean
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
  const { draftKey, caret, attachments, pending, onSubmit, running } = props
  const field = useRef<HTMLTextAreaElement>(null)
  const text = useDraft(draftKey)
  const setText = (next: string) => writeString(draftKey, next)
  const message = { text: text.trim(), attachments }
  const hasMessage = message.text !== '' || attachments.length > 0
  const excess = excessOf(message)
  const isBlocked = pending || props.attachmentsArriving || excess !== undefined

  // biome-ignore lint/correctness/useExhaustiveDependencies: a later caret is meant for the next composer.
  useEffect(() => {
    const place = caret ?? field.current?.value.length ?? 0
    field.current?.focus()
    field.current?.setSelectionRange(place, place)
  }, [])

  async function submit(): Promise<void> {
    if (!hasMessage || isBlocked) return
    field.current?.focus()
    if (await submitDraft(draftKey, onSubmit)) dictation.dismissFailure()
  }

  function stop(): void {
    props.onInterrupt?.()
    // The button goes when the turn has ended.
    returnToMessageField()
  }

  const starters = useStarters(text, prompt => {
    setText(prompt)
    field.current?.focus()
  })
  const startersOpen = starters.rows.length > 0

  const dictation = useDictation({
    disabled: pending,
    async onTranscript(transcript, sendNow) {
      // The text is what this composer showed last. Who has left it may be writing something else in the next one by now.
      const isStillThere = readDraft(draftKey) === text
      const message = { text: withTranscript(text, transcript).trim() }
      const sent = sendNow && !isBlocked && (await onSubmit(message))
      const draft = readDraft(draftKey)
      if (!sent) setText(withTranscript(draft, transcript))
      else if (isStillThere) setText(withoutSubmitted(draft, text.trim()))
    },
    onEnd: returnToMessageField,
  })
  const dictating = dictation.state.phase !== 'idle'

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return
    const isEnter = event.key === 'Enter' && !event.shiftKey
    // Enter may still be held down on a button, such as a card's "Run", that has just given the focus to this field.
    if ((isEnter && event.repeat) || starters.takeKey(event)) {
      event.preventDefault()
    } else if (isEnter) {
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
        id={MESSAGE_FIELD_ID}
        aria-label={`Message ${BRAND.name}`}
        aria-controls={startersOpen ? starters.id : undefined}
        aria-activedescendant={startersOpen ? starters.rowId(starters.highlighted) : undefined}
        placeholder={props.placeholder ?? COPY.home.placeholder}
        value={text}
        minRows={props.minRows}
        maxRows={MAX_ROWS}
        cacheMeasurements
        onChange={event => setText(event.target.value)}
        onKeyDown={onKeyDown}
        className="max-h-[max(5rem,100vh-22rem)] min-h-0 rounded-none bg-transparent px-4 pt-3.5 pb-1 leading-5 shadow-none outline-none"
      />
      {excess && <Complaint>{excess}</Complaint>}
      {dictation.failure && (
        <Complaint>
          {dictation.failure.text}
          {dictation.failure.retry && (
            <Button variant="link" size="xs" disabled={pending} onClick={dictation.failure.retry}>
              Try again
            </Button>
          )}
        </Complaint>
      )}
      <div className="flex flex-wrap items-center gap-1 p-2 pt-1.5 text-muted-foreground">
        <ComposerOptionsMenu {...props} disabled={pending || dictating} />
        {props.contextControls}
        <div className="ml-auto flex min-w-0 items-center gap-1">
          <ModelTierControl {...props} disabled={dictating} />
          <DictationControl {...dictation} disabled={pending} />
          {running && <StopButton interrupting={props.interrupting} onClick={stop} />}
          {(!running || hasMessage) && (
            <SendButton
              label={props.sendLabel}
              quiet={dictating}
              pending={pending}
              disabled={!hasMessage || isBlocked}
              onClick={submit}
            />
          )}
        </div>
      </div>
    </div>
  )
})

function Complaint({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="px-4 pt-1 text-destructive text-xs">
      {children}
    </p>
  )
}
