import { Pencil } from 'lucide-react'
import { memo } from 'react'
import { TaskApproval } from '../../conversation/approval/task-approval.tsx'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { ModelAccessPrompt } from '../composer/model-access-prompt.tsx'
import type { Chat } from './use-chat.ts'

interface ChatNoticesProps extends Pick<Chat, 'actions' | 'error' | 'needsAccount' | 'editing'> {
  threadId: string | undefined
  cwd: string | undefined
  reconnecting: boolean
}

/**
 * What the person has to see before they write on. It scrolls by itself, padded so that it cuts no card's shadow.
 * The cards are as wide as the composer, with or without a scroll bar beside them. In a low window they may take all the
 * room that it leaves, or a question could not be read.
 */
export const ChatNotices = memo(function ChatNotices(props: ChatNoticesProps) {
  const { threadId, cwd, reconnecting, actions, error, needsAccount, editing } = props
  return (
    <div className="lasting-scroll-bars -mb-3 flex max-h-(--notices-height) [--notices-height:max(45vh,20rem)] flex-col gap-3 overflow-y-auto pt-1 pb-6 pl-6 *:w-[calc(100cqw-3rem)] *:shrink-0 empty:hidden">
      <ModelAccessPrompt refused={needsAccount} />
      <TaskApproval threadId={threadId} cwd={cwd} />
      {reconnecting && (
        <p role="status" className="flex items-center gap-2 px-4 text-muted-foreground text-ui">
          <Spinner className="size-3.5" />
          {COPY.conversation.reconnecting}
        </p>
      )}
      {error && (
        <ErrorBanner
          {...error}
          action={
            <Button variant="ghost" size="xs" shape="pill" className="-ml-2" onClick={actions.dismissFailure}>
              Dismiss
            </Button>
          }
        />
      )}
      {editing && (
        <p className="flex items-center gap-2 pr-2 pl-4 text-muted-foreground text-xs">
          <Pencil className="size-3.5" />
          <span className="flex-1">{COPY.conversation.editingNotice}</span>
          <Button variant="link" size="xs" onClick={actions.cancelEdit}>
            {COPY.conversation.editingCancel}
          </Button>
        </p>
      )}
    </div>
  )
})
