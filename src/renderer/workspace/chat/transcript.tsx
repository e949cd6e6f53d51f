/*
 * Draws a task's conversation from the stream's snapshot. The snapshot is grouped into one bucket
 * per turn, and each bucket from `firstDrawn` on becomes a `Turn`. Messages that exist only as
 * optimistic entries are placed between the turns by their time. What concerns the task as a
 * whole, such as its cost, its Mission and the ways to go on, is given to the last turn alone. All
 * of it sits in a scrolling column whose refs come from the caller's `scroll`.
 */
import { Fragment, type ReactNode, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import { isWorking } from '../../../shared/daemon/threads.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { UserMessage } from '../../conversation/message/user-message.tsx'
import type { OptimisticUserMessage } from '../../conversation/stream/thread-stream-store.ts'
import { bucketByTurn, type TurnBucket } from '../../conversation/stream/turn-buckets.ts'
import type { ThreadStream } from '../../conversation/stream/use-thread-stream.ts'
import { Turn } from '../../conversation/turn/turn.tsx'
import { TurnFrame } from '../../conversation/turn/turn-frame.tsx'
import { usePendingApprovals } from '../../foundation/approvals/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { EdgeFade } from '../../foundation/kit/sections/edge-fade.tsx'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { returnToMessageField } from '../../foundation/message-field.ts'
import { useStableActions } from '../use-stable-actions.ts'
import { isDelivered, missionToTell, type ShownTask, workedMs } from './task-state.ts'
import type { Chat } from './use-chat.ts'
import { useNewestFirst } from './use-newest-first.ts'
import type { PinnedScroll } from './use-pinned-scroll.ts'

export interface TranscriptProps {
  conversation: ShownTask
  stream: ThreadStream
  mission: MissionSnapshot | null
  /** These two must keep their identity, or every turn redraws with every streamed word. */
  onOpenArtifact: (artifactId: string) => void
  onOpenResults: (() => void) | undefined
}

export function Transcript(props: TranscriptProps & { actions: Chat['actions']; scroll: PinnedScroll }) {
  const { conversation, stream, actions, scroll } = props
  const { snapshot } = stream
  const navigate = useNavigate()
  const { openSettings } = useStableActions({ openSettings: () => navigate('/customize/connections') })
  const questions = usePendingApprovals(Boolean(conversation.threadId))
  const buckets = useMemo(() => bucketByTurn(snapshot), [snapshot])
  // Buckets below this index are not drawn, and neither are the provisional messages that would
  // stand before them. The loop still goes over all buckets, so that an index also finds the
  // bucket before it.
  const firstDrawn = useNewestFirst(buckets.length)
  const cwd = conversation.workspacePath ?? undefined
  const last = buckets.at(-1)
  // Null when the last turn began after the Mission's end: with an end at 500, a turn begun at 800
  // gets null, and one begun at 300 gets the Mission.
  const mission = missionToTell(last?.turn, props.mission)
  const [openedDelivered, setOpenedDelivered] = useState<boolean>()
  // Decided once, on the first render whose snapshot has a version above 0, and never changed
  // while this is mounted. A receipt that comes later therefore cannot move the column. The check
  // for undefined also keeps this state change during the render from repeating.
  if (openedDelivered === undefined && snapshot.version > 0) setOpenedDelivered(isDelivered(last, mission))

  // Spread into the last turn only, so totals that change as the task runs do not alter the props
  // of earlier turns. Editing is withheld while the task works.
  const ofLastTurn = {
    isLastTurn: true,
    conversationTitle: conversation.title,
    mission,
    costMicroUsd: snapshot.costMicroUsd,
    threadWorkedMs: workedMs(snapshot.turns),
    onContinue: actions.resume,
    onEditUserMessage: isWorking(snapshot.status) ? undefined : actions.beginEdit,
    onFollowUp: actions.ask,
    onOpenResults: props.onOpenResults,
  }

  /** One that failed stays between the turns where it was written, so that the end belongs to what came later. */
  const provisionalMessages = (after: TurnBucket | undefined, before?: TurnBucket) =>
    snapshot.optimistic
      .filter(({ createdAt }) => createdAt >= startOf(after, 0) && createdAt < startOf(before, Infinity))
      .map(message => (
        <ProvisionalMessage
          key={message.clientMessageId}
          message={message}
          cwd={cwd}
          onDismiss={stream.dropOptimistic}
        />
      ))

  return (
    <ScrollingColumn scroll={scroll} atBottom={openedDelivered}>
      {snapshot.version === 0 && <Preparing />}
      {buckets.map(
        (bucket, index) =>
          index >= firstDrawn && (
            <Fragment key={bucket.turnId}>
              {provisionalMessages(buckets[index - 1], bucket)}
              <Turn
                {...bucket}
                conversationId={conversation.id}
                cwd={cwd}
                openQuestion={openQuestionOf(bucket.turnId, questions)}
                priorCheckpoint={buckets[index - 1]?.items.findLast(
                  item => item.type === 'missionCheckpoint',
                )}
                onOpenArtifact={props.onOpenArtifact}
                onOpenSettings={openSettings}
                {...(bucket === last && ofLastTurn)}
              />
            </Fragment>
          ),
      )}
      {provisionalMessages(last)}
    </ScrollingColumn>
  )
}

/**
 * The time at which a bucket begins: its turn's start, else its first item's creation, else the
 * bound that the caller names. With turns begun at 100 and 200, a message of 150 stands before the
 * second turn and one of 250 after the last. The lower bound is included and the upper is not, so
 * a message of exactly 200 is drawn once, after the second turn. Without buckets the range runs
 * from 0 to Infinity and takes them all.
 */
const startOf = (bucket: TurnBucket | undefined, otherwise: number): number =>
  bucket?.turn?.startedAt ?? bucket?.items[0]?.createdAt ?? otherwise

/**
 * The first question found for the turn decides, even if others follow. A turn without one gets
 * undefined.
 */
function openQuestionOf(
  turnId: string,
  questions: readonly PresentedApproval[],
): 'live' | 'held' | undefined {
  const question = questions.find(question => question.turnId === turnId)
  return question && (question.held ? 'held' : 'live')
}

/**
 * The column is placed by the width of the container around the scroller, as the composer below it is. A scroll bar
 * then only covers some of its padding, and neither narrows nor shifts it.
 */
function ScrollingColumn(props: {
  scroll: PinnedScroll
  /**
   * A short task that was finished when it was opened sits at the bottom, where its receipt is next to the composer.
   * One that finishes later stays where it is.
   */
  atBottom: boolean | undefined
  children: ReactNode
}) {
  // The fades must come after the scroll box, because `peer` styles reach only later siblings. The
  // scroll hook needs both refs: `region` is the box that scrolls, `content` what moves inside it.
  return (
    <div className="@container relative min-h-0 flex-1">
      <ScrollBox
        ref={props.scroll.region}
        role="region"
        aria-label="Conversation transcript"
        className="peer relative h-full"
      >
        <div ref={props.scroll.content} className="grid min-h-full grid-cols-[100cqw] overflow-x-clip">
          <div
            className={cn(
              'mx-auto flex w-full max-w-3xl flex-col gap-8 pt-4 pb-10',
              props.atBottom && 'justify-end',
            )}
          >
            {props.children}
          </div>
        </div>
      </ScrollBox>
      {/* Hidden while the transcript has the focus, because they would cut the ring. */}
      <EdgeFade edge="top" className="absolute inset-x-4 h-4 peer-focus-visible:hidden" />
      <EdgeFade edge="bottom" className="absolute inset-x-4 h-5 peer-focus-visible:hidden" />
    </div>
  )
}

/** Fades in late, so that a task that loads quickly shows nothing. */
function Preparing() {
  // Invisible for the first 300 ms and fully shown after 500 ms.
  return (
    <p className="m-auto flex items-center gap-2 text-muted-foreground text-ui starting:opacity-0 transition-opacity delay-300 duration-200">
      <Spinner className="size-3.5" />
      Preparing the thread…
    </p>
  )
}

/**
 * A message from the optimistic list, shown as pending until it is marked as failed. Only a failed
 * one can be dismissed. The prefix keeps its element id apart from that of a message with a plain
 * id.
 */
function ProvisionalMessage(props: {
  message: OptimisticUserMessage
  cwd: string | undefined
  onDismiss: (clientMessageId: string) => void
}) {
  const { clientMessageId, parts, failed, failure } = props.message
  return (
    <TurnFrame>
      <UserMessage
        id={`optimistic:${clientMessageId}`}
        parts={parts}
        cwd={props.cwd}
        pending={!failed}
        failed={failed}
        failure={failure}
      />
      {failed && (
        <Button
          variant="ghost"
          size="xs"
          className="mt-1 ml-auto flex text-muted-foreground"
          onClick={() => {
            // Dropping the message also removes this button, so the focus is moved to the message
            // field and not lost.
            props.onDismiss(clientMessageId)
            returnToMessageField()
          }}
        >
          Dismiss
        </Button>
      )}
    </TurnFrame>
  )
}
