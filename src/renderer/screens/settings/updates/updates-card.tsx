/*
 * Draws the settings card that checks for updates, installs them and picks the release ring. The
 * updater's state comes from a hook, and plain functions turn it into the button's action and
 * label, the note and the failure. The ring belongs to the caller, which hears of a new choice
 * through a callback.
 */
import { useMutation } from '@tanstack/react-query'
import { COPY } from '../../../foundation/copy/index.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { SegmentedControl } from '../../../foundation/kit/choices/segmented-control.tsx'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Card, CardHeader } from '../../../foundation/kit/sections/card.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { mutatePath } from '../../../foundation/link/index.ts'
import { requestUpdateInstall, useUpdateState } from '../../../foundation/settings/index.ts'
import { RING_OPTIONS, type Ring } from './ring.ts'
import { updateAction, updateActionLabel, updateFailure, updateNote } from './update-view.ts'

const TEXT = COPY.customize.sections.settings.updates

interface UpdatesCardProps {
  ring: Ring
  onRingChange: (ring: Ring) => void
}

export function UpdatesCard({ ring, onRingChange }: UpdatesCardProps) {
  const state = useUpdateState()
  // A refused request leaves its error here, and it is shown unless the updater reports a failure
  // of its own.
  const check = useMutation({ mutationFn: () => mutatePath('updates.check') })
  const action = updateAction(state)
  const failure = updateFailure(state, check.error)
  // Rendered only when there is no failure, so the two do not stand together.
  const note = updateNote(state)

  // A pending check disables the button too, so a second press cannot send another. The click
  // handler takes whatever is not an install for a check, and so relies on a null action disabling
  // the button.
  const button = (
    <BusyButton
      size="sm"
      variant={action === 'install' ? 'default' : 'outline'}
      className="min-w-36"
      disabled={!action || check.isPending}
      onClick={() => (action === 'install' ? requestUpdateInstall() : check.mutate())}
    >
      {updateActionLabel(state)}
    </BusyButton>
  )

  return (
    <Card>
      <CardHeader title={TEXT.title} description={TEXT.description} action={button}>
        {failure && <ErrorBanner title={failure} />}
        {!failure && note && (
          <p role="status" className="text-muted-foreground text-ui/4.5">
            {note}
          </p>
        )}
      </CardHeader>
      <SettingsRow
        {...TEXT.channel}
        control={
          <SegmentedControl
            label={TEXT.channel.title}
            value={ring}
            options={RING_OPTIONS}
            onChange={onRingChange}
          />
        }
      />
    </Card>
  )
}
