import { Pencil } from 'lucide-react'
import { memo, useMemo } from 'react'
import type { ItemOf } from '../../../shared/daemon/thread-items.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { ActivityCards } from '../activity/activity-cards.tsx'
import { isBusy } from '../activity/item-result.ts'
import { liveStatusFor } from '../activity/live-status.ts'
import { TurnActivity } from '../activity/turn-activity.tsx'
import { MarkdownHostContext } from '../markdown/markdown-host.ts'
import { WidgetHostProvider } from '../markdown/widgets/widget-host.ts'
import { AgentMessage } from '../message/agent-message.tsx'
import { UserMessage } from '../message/user-message.tsx'
import { MissionCheckpointRow, SystemTurnLine } from '../mission/checkpoint-row.tsx'
import { CompletionReceipt } from '../mission/completion-receipt.tsx'
import { systemTurnLine } from './system-turn-line.ts'
import { deriveTurnEnding, type TurnFacts } from './turn-ending.ts'
import { type FooterActions, TurnFooter } from './turn-footer.tsx'
import { TurnFrame } from './turn-frame.tsx'
import { deriveTurnView, type TurnView } from './turn-view.ts'
import { useGrows } from './use-grows.ts'
import { useSecondTick } from './use-second-tick.ts'

/** All but `items` are compared by identity: one inline function here, and the turn redraws on every word. */
export interface TurnProps extends TurnFacts, FooterActions {
  turnId: string
  className?: string
  cwd?: string
  conversationTitle?: string
  costMicroUsd?: number | null
  threadWorkedMs?: number
  /** The last checkpoint of the turn before. */
  priorCheckpoint?: ItemOf<'missionCheckpoint'>
  showActivityCards?: boolean
  onEditUserMessage?: () => void
  onOpenArtifact?: (artifactId: string) => void
  onOpenFile?: (path: string) => void
  onFollowUp?: (text: string) => void
  onOpenResults?: () => void
}

/**
 * The engine skips turns that are off screen, so a frame costs no more in a long task than in a short one.
 * The clip margin keeps the copy button visible, which hangs into the gap below the turn.
 */
const SKIPPED_OFF_SCREEN = '[content-visibility:auto] [overflow-clip-margin:32px]'

export const Turn = memo(function Turn(props: TurnProps) {
  const { turnId, items, turn, isLastTurn = false, showActivityCards = true, cwd, conversationId } = props
  const { onOpenFile, onFollowUp, openQuestion } = props
  const now = useSecondTick(isBusy(turn?.status))
  const view = useMemo(() => deriveTurnView(items, turn, now), [items, turn, now])
  const host = useMemo(() => ({ isLastTurn, onOpenFile }), [isLastTurn, onOpenFile])
  const { checkpoints, receipt, expectsReceipt, followUps, ...footer } = deriveTurnEnding(view, props)
  const { isRunning, answer } = view
  const grows = useGrows(answer?.text.length ?? 0)

  return (
    <WidgetHostProvider value={host}>
      <MarkdownHostContext value={host}>
        <div
          data-turn-id={turnId}
          className={cn(
            'flex flex-col gap-3 [contain-intrinsic-block-size:auto_240px]',
            !isLastTurn && SKIPPED_OFF_SCREEN,
            props.className,
          )}
        >
          <Request view={view} {...props} />
          {view.dialogue.map(item => (
            <TurnFrame key={item.id}>
              {item.type === 'userMessage' ? (
                <UserMessage id={item.id} parts={item.parts} cwd={cwd} />
              ) : (
                <AgentMessage id={item.id} text={item.text} citations={item.citations} cwd={cwd} />
              )}
            </TurnFrame>
          ))}
          {/* Of what is in view, the engine keeps the topmost in its place: not a growing list, but the answer below. */}
          <TurnFrame className={cn(isRunning && '[overflow-anchor:none]')}>
            <TurnActivity
              // The steps that were in sight when it ended are folded once another turn has begun.
              key={String(isLastTurn)}
              {...view}
              liveStatus={liveStatusFor(items, {
                asksPerson: openQuestion === 'live',
                isWriting: grows && answer !== undefined,
              })}
              isAnswered={openQuestion === undefined}
              durationMs={receipt ? undefined : view.durationMs}
              cwd={cwd}
            />
          </TurnFrame>
          {showActivityCards && (
            <ActivityCards
              items={items}
              conversationId={conversationId}
              onOpenArtifact={props.onOpenArtifact}
            />
          )}
          {answer && (
            // As far from what is below as it will be once it has its copy button.
            <TurnFrame className={cn(isRunning && (view.additions.length > 0 || expectsReceipt) && 'pb-4.5')}>
              <AgentMessage
                key={answer.id}
                id={answer.id}
                text={answer.text}
                citations={answer.citations}
                isStreaming={isRunning}
                cwd={cwd}
              />
            </TurnFrame>
          )}
          {view.additions.map(({ id, parts }) => (
            <TurnFrame key={id}>
              <UserMessage id={id} parts={parts} cwd={cwd} />
            </TurnFrame>
          ))}
          {checkpoints.map(row => (
            <TurnFrame key={row.checkpoint.id}>
              <MissionCheckpointRow {...row} />
            </TurnFrame>
          ))}
          {expectsReceipt && <div className="h-15" />}
          {receipt && conversationId && (
            <TurnFrame>
              <CompletionReceipt
                facts={receipt}
                conversationId={conversationId}
                title={props.conversationTitle}
                mission={props.mission ?? null}
                costMicroUsd={props.costMicroUsd ?? null}
                threadWorkedMs={props.threadWorkedMs}
                onOpenResults={props.onOpenResults}
              />
            </TurnFrame>
          )}
          {onFollowUp && followUps.length > 0 && (
            <FollowUps suggestions={followUps} onFollowUp={onFollowUp} />
          )}
          <TurnFooter {...footer} onContinue={props.onContinue} onOpenSettings={props.onOpenSettings} />
        </div>
      </MarkdownHostContext>
    </WidgetHostProvider>
  )
}, turnPropsEqual)

/** The list of items is made anew for every snapshot, but the items in it are the same unless they changed. */
function turnPropsEqual(before: TurnProps, after: TurnProps): boolean {
  const names = Object.keys(after) as (keyof TurnProps)[]
  return (
    names.length === Object.keys(before).length &&
    names.every(name => name === 'items' || (name in before && before[name] === after[name])) &&
    before.items.length === after.items.length &&
    before.items.every((item, index) => item === after.items[index])
  )
}

/** What started the turn: the person's message, or a line that says why the system did. */
function Request({
  view,
  isLastTurn,
  priorCheckpoint,
  cwd,
  onEditUserMessage,
}: TurnProps & { view: TurnView }) {
  const message = view.userMessage
  if (!message) return null
  const systemLine = systemTurnLine(message)
  if (systemLine) {
    return (
      <TurnFrame>
        <SystemTurnLine label={systemLine} checkpoint={priorCheckpoint} />
      </TurnFrame>
    )
  }

  const canEdit = isLastTurn && !view.isRunning && view.dialogue.length + view.additions.length === 0
  return (
    <TurnFrame className="group/request relative">
      <UserMessage id={message.id} parts={message.parts} cwd={cwd} />
      {canEdit && onEditUserMessage && (
        <Button
          variant="ghost"
          size="xs"
          // It hangs over the line below, so that nothing moves when it appears.
          className="absolute top-full right-6 z-10 bg-background text-muted-foreground opacity-0 focus-visible:opacity-100 group-hover/request:opacity-100"
          onClick={() => onEditUserMessage()}
        >
          <Pencil />
          {COPY.conversation.editLastMessage}
        </Button>
      )}
    </TurnFrame>
  )
}

function FollowUps({
  suggestions,
  onFollowUp,
}: {
  suggestions: string[]
  onFollowUp: (text: string) => void
}) {
  return (
    <TurnFrame role="group" aria-label={COPY.conversation.followUpsLabel} className="flex flex-wrap gap-2">
      {suggestions.map(text => (
        <Button
          key={text}
          variant="outline"
          size="sm"
          shape="pill"
          className="px-3 text-ui"
          onClick={() => onFollowUp(text)}
        >
          {text}
        </Button>
      ))}
    </TurnFrame>
  )
}
