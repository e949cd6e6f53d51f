/*
 * Lists the connectors that do not go through the account service, each with its state and, if it
 * isn't connected, the reason. The list comes from the same status query that the cloud rows use,
 * with the cloud providers filtered out. The card's one button asks the main process to open the
 * system's automation settings.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { CLOUD_PROVIDER_IDS, type ConnectorStatus } from '../../../shared/connections.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { StatusText } from '../../foundation/kit/feedback/status-text.tsx'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import { SettingsRow } from '../../foundation/kit/sections/settings-row.tsx'
import { mutatePath, procedureQuery } from '../../foundation/link/index.ts'
import { connectorStatusLabel } from './status-words.ts'

const TEXT = COPY.customize.sections.settings.connectedApps
/**
 * Typed by `string` so that `has` takes the id of any connector, not just a cloud one.
 */
const CLOUD_PROVIDER_ID_SET: ReadonlySet<string> = new Set(CLOUD_PROVIDER_IDS)

/** Mail, Calendar and Reminders. Access to them is the system's to give, so there is nothing to connect here. */
export function ConnectedAppsCard() {
  const statuses = useQuery(procedureQuery('connectors.statuses'))
  const manage = useMutation({ mutationFn: () => mutatePath('connectors.openMacAutomationSettings') })

  const button = (
    <BusyButton
      variant="ghost"
      size="sm"
      className="-mr-2.5 text-muted-foreground"
      busy={manage.isPending}
      busyLabel={TEXT.managing}
      onClick={() => manage.mutate()}
    >
      {TEXT.manage}
    </BusyButton>
  )

  // Either failure takes the place of the rows. Only the button's error shows its own message; a
  // failed status query shows the general text. Pressing the button again clears its old error,
  // and the rows return.
  return (
    <Card>
      <CardHeader title={TEXT.title} description={TEXT.description} action={button} />
      {statuses.isError || manage.isError ? (
        <p role="alert" className="py-4 text-destructive text-ui">
          {manage.error?.message || TEXT.error}
        </p>
      ) : (
        <AppRows statuses={statuses.data} />
      )}
      <p className="py-3 text-muted-foreground text-xs">{TEXT.permissionNote}</p>
    </Card>
  )
}

/**
 * Undefined means that nothing has been read yet, so it gives the loading text; an empty list
 * simply draws no rows.
 */
function AppRows({ statuses }: { statuses?: ConnectorStatus[] }) {
  if (!statuses) return <p className="py-4 text-muted-foreground text-ui">{TEXT.loading}</p>
  return statuses
    .filter(({ id }) => !CLOUD_PROVIDER_ID_SET.has(id))
    .map(status => (
      <SettingsRow
        key={status.id}
        title={status.label}
        control={<StatusText good={status.state === 'connected'}>{connectorStatusLabel(status)}</StatusText>}
        note={status.state !== 'connected' && status.reason}
      />
    ))
}
