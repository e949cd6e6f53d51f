/*
 * Draws the screen on which a new task is composed and joins the state that its parts share. One
 * task id, made at mount, goes to both the attachments and the task start, and the same choices
 * feed the selectors and the created task. The draft lives in storage under one key, where a start
 * request or a chosen starting point can put a prompt. Either one then navigates to '/', and the
 * new location key mounts a new composer. Sending leads from the composer through `start` to the
 * task hook, which has its own error beside the one kept here for pickers.
 */
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { errMessage } from '../../../shared/err-message.ts'
import {
  ASSISTANT_PROFILES,
  type AssistantProfile,
  assistantProfile,
} from '../../../shared/tasks/assistant-profiles.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { STORAGE_KEYS, writeString } from '../../foundation/storage/index.ts'
import { AppHeader } from '../../shell/index.ts'
import { AttachmentDropSurface } from '../../workspace/composer/attachment-drop-surface.tsx'
import { Composer } from '../../workspace/composer/composer.tsx'
import { ComposerSelect } from '../../workspace/composer/composer-select.tsx'
import { readDraft, submitDraft } from '../../workspace/composer/draft.ts'
import { ModelAccessPrompt } from '../../workspace/composer/model-access-prompt.tsx'
import { useAttachments } from '../../workspace/composer/use-attachments.ts'
import { FolderButton } from './folder-button.tsx'
import { TaskLimitsChips } from './task-limits-chips.tsx'
import { useStartRequest } from './use-start-request.ts'
import { useStartTask } from './use-start-task.ts'
import { useTaskChoices } from './use-task-choices.ts'

/**
 * `useStartRequest` writes to the same storage key. If the two differed, a prompt from another
 * screen would not reach this composer.
 */
const DRAFT_KEY = STORAGE_KEYS.composerDraftNewTask
const STARTING_POINTS = ASSISTANT_PROFILES.map(({ id, label, description }) => ({
  value: id,
  label,
  description,
}))

/**
 * "New task" opens this route with another `fresh` marker, and the screen then starts over. The palette opens it without
 * one to put in a prompt, and everything else stays.
 */
export function HomeRoute() {
  // The state is null when the route is opened without any, hence the empty object.
  const { fresh } = useLocation().state ?? {}
  // Remembers the last marker across navigations that carry none. With 'a' shown, a navigation
  // without a marker leaves the key at 'a' and the screen keeps its state; one with 'b' changes
  // the key and mounts a new screen with a new task id.
  const [shown, setShown] = useState(fresh)
  // Set during render, so React renders again before it goes on to the children. The comparison
  // ends this after one extra pass.
  if (fresh && fresh !== shown) setShown(fresh)
  return <HomeScreen key={shown} />
}

/** Where every task starts. */
function HomeScreen() {
  // The task has its id before it exists: a message may only carry files that were stored under its own task.
  const [conversationId] = useState(() => crypto.randomUUID())
  // Shared by the attachment and folder pickers, so a newer failure replaces the older one.
  const [pickerError, setPickerError] = useState<{ title: string; reason: string }>()
  const location = useLocation()
  const navigate = useNavigate()
  const choices = useTaskChoices()
  const task = useStartTask(conversationId, choices)
  useStartRequest()

  // Takes the title first and gives back a handler. Calling that handler without a failure clears
  // the banner.
  const reportAs = (title: string) => (failure?: unknown) =>
    setPickerError(failure === undefined ? undefined : { title, reason: errMessage(failure) })
  const attachments = useAttachments(conversationId, reportAs(COPY.home.attachError))

  // The composer and the retry button both come through here, so a retry sends the attachments as
  // they are now, not as they were at the failed attempt.
  const start = ({ text }: { text: string }) => task.start({ text, attachments: attachments.list })

  function chooseStartingPoint(id: AssistantProfile['id']): void {
    choices.setProfileId(id)
    // The profile changes in any case, but the starter prompt goes in only when the draft is
    // blank, so that nothing the person wrote is overwritten. Spaces alone count as blank.
    if (readDraft(DRAFT_KEY).trim()) return
    writeString(DRAFT_KEY, assistantProfile(id)?.starterPrompt ?? '')
    // Writing to storage does not change the composer's key; this navigation does. It replaces the
    // history entry, so going back does not step through earlier choices, and it carries no
    // `fresh` marker, so the rest of the screen stays.
    navigate('/', { replace: true })
  }

  const contextControls = (
    <>
      <ComposerSelect
        label={COPY.home.startingPointLabel}
        value={choices.profileId}
        choices={STARTING_POINTS}
        disabled={task.pending}
        onChange={chooseStartingPoint}
      />
      <FolderButton
        path={choices.folderPath}
        disabled={task.pending}
        onChosen={folder => {
          choices.setFolder(folder)
          // A folder chosen successfully also takes away a banner that an attachment left.
          setPickerError(undefined)
        }}
        onError={reportAs(COPY.home.workspaceError)}
      />
      <TaskLimitsChips choices={choices} disabled={task.pending} />
    </>
  )

  // Drops are refused while the task is being created or the file picker is open. The hint about a
  // missing folder for 'build' is only text: nothing here holds the send back for it.
  return (
    <AttachmentDropSurface
      disabled={task.pending || attachments.picking}
      importing={attachments.importing}
      onDropped={attachments.importDropped}
      onError={reportAs(COPY.home.attachError)}
    >
      <AppHeader />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto before:flex-3 after:flex-5">
        <div className="mx-auto flex w-full max-w-3xl flex-col gap-3 px-6 py-4">
          <div className="mb-5 text-center">
            <h1 className="font-semibold text-3xl">{COPY.home.headline}</h1>
            <p className="mt-2 text-balance text-muted-foreground">{COPY.home.subhead}</p>
          </div>
          {task.error && (
            <ErrorBanner
              title={COPY.home.submitErrorTitle}
              reason={task.error.message}
              onRetry={() => submitDraft(DRAFT_KEY, start)}
            />
          )}
          {pickerError && <ErrorBanner {...pickerError} />}
          <ModelAccessPrompt refused={task.needsAccount} />
          <Composer
            // A new composer takes the focus, so that the person can write on behind a prompt that was put in.
            key={location.key}
            caret={location.state?.caret}
            draftKey={DRAFT_KEY}
            minRows={3}
            attachments={attachments.list}
            attachmentPending={attachments.picking}
            attachmentsArriving={attachments.importing > 0}
            onAttach={attachments.pick}
            onRemoveAttachment={attachments.remove}
            webEnabled={choices.webEnabled}
            onWebEnabledChange={choices.setWebEnabled}
            modelTier={choices.tier}
            onModelTierChange={choices.setTier}
            contextControls={contextControls}
            sendLabel={choices.limitsEngaged ? COPY.mission.start : undefined}
            pending={task.pending}
            onSubmit={start}
          />
          {choices.profileId === 'build' && !choices.folderPath && (
            <p className="px-4 text-muted-foreground text-xs">{COPY.home.needsFolder}</p>
          )}
        </div>
      </div>
    </AttachmentDropSurface>
  )
}
