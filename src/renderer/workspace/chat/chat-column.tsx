/*
 * Lays out one task's conversation and connects its parts. `usePinnedScroll` has to run before
 * `useChat`, which takes its `followSentMessage`. The actions that `useChat` returns then go to
 * the transcript, the notices, the selection menu and the composer, so all of them work on the
 * same chat state. The stream's status decides whether the task counts as running.
 */
import { ArrowDown } from 'lucide-react'
import { useState } from 'react'
import { isWorking } from '../../../shared/daemon/threads.ts'
import { QueuedFollowUps } from '../../conversation/message/queued-follow-ups.tsx'
import { SelectionActions } from '../../conversation/message/selection-actions.tsx'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { returnToMessageField } from '../../foundation/message-field.ts'
import { AttachmentDropSurface } from '../composer/attachment-drop-surface.tsx'
import { Composer } from '../composer/composer.tsx'
import { ChatNotices } from './chat-notices.tsx'
import { composerPlaceholder } from './task-state.ts'
import { Transcript, type TranscriptProps } from './transcript.tsx'
import { useChat } from './use-chat.ts'
import { usePinnedScroll } from './use-pinned-scroll.ts'

/** The transcript, and under it all that the person writes and answers with. */
export function ChatColumn({ reconnecting, ...task }: TranscriptProps & { reconnecting: boolean }) {
  // `reconnecting` is taken out of the props first, so that `task` can be spread into the
  // transcript with nothing but the transcript's own props.
  const { conversation, stream, mission } = task
  const scroll = usePinnedScroll()
  const chat = useChat(conversation.id, stream, scroll.followSentMessage)
  const { actions } = chat
  const threadId = conversation.threadId ?? undefined
  const running = isWorking(stream.snapshot.status)
  // Remembers that the task was seen running since this column mounted. The status text below
  // needs it: a task that goes from running to ended is announced, one that had already ended on
  // opening is not.
  const [hasRun, setHasRun] = useState(running)
  // Sets state during the render, so React renders again at once with the new value. Without the
  // `!hasRun` check this would repeat without end.
  if (running && !hasRun) setHasRun(true)

  return (
    <AttachmentDropSurface
      disabled={chat.pending || chat.picking}
      importing={chat.importing}
      onDropped={actions.importDropped}
      onError={actions.showRefusedFiles}
    >
      <Transcript {...task} actions={actions} scroll={scroll} />
      {/* For screen readers. It stays empty when a task is opened that has ended before. */}
      <p role="status" className="sr-only">
        {hasRun && !running && COPY.conversation.ended}
      </p>
      <SelectionActions disabled={running} onAsk={actions.ask} />
      <div className="@container relative mx-auto flex min-h-0 w-full max-w-3xl flex-col pb-4">
        {scroll.awayFromEnd && (
          <Button
            variant="outline"
            size="icon"
            shape="pill"
            aria-label={COPY.conversation.scrollToLatest}
            className="absolute inset-x-0 -top-11 mx-auto bg-popover shadow-md hover:bg-card dark:hover:bg-card"
            onClick={() => {
              // The button is drawn only while the person is away from the end. Once it goes, the
              // focus it holds would be lost, so the message field takes it.
              scroll.scrollToEnd()
              returnToMessageField()
            }}
          >
            <ArrowDown />
          </Button>
        )}
        <ChatNotices
          threadId={threadId}
          cwd={conversation.workspacePath ?? undefined}
          reconnecting={reconnecting}
          actions={actions}
          error={chat.error}
          needsAccount={chat.needsAccount}
          editing={chat.editing}
        />
        <div className="flex shrink-0 flex-col gap-3 px-6">
          <QueuedFollowUps threadId={threadId} status={stream.snapshot.status} />
          <Composer
            // A new composer takes the focus, as it should when an edit begins or ends.
            key={String(chat.editing)}
            draftKey={chat.draftKey}
            minRows={1}
            placeholder={composerPlaceholder(stream.snapshot, mission)}
            attachments={chat.attachments}
            attachmentPending={chat.picking}
            attachmentsArriving={chat.importing > 0}
            onAttach={actions.pickAttachments}
            onRemoveAttachment={actions.removeAttachment}
            webEnabled={conversation.webEnabled}
            modelTier={conversation.modelTier}
            modelEffort={conversation.effort}
            pending={chat.pending}
            onSubmit={chat.editing ? actions.submitEdit : actions.submit}
            running={running}
            interrupting={stream.snapshot.status === 'interrupting'}
            onInterrupt={actions.stop}
          />
        </div>
      </div>
    </AttachmentDropSurface>
  )
}
