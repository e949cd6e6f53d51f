/*
 * Draws one cloud provider as a row whose single button either starts or ends its connection. All
 * connection state arrives in `cloud`, which the caller gets from `useCloudConnection`, so the
 * panel follows that hook's polling and keeps no state itself. Notes about waiting, the service's
 * reason and the caller's children go beneath the description.
 */
import type { ReactNode } from 'react'
import type { CloudProviderId } from '../../../../shared/connections.ts'
import { CONNECTION_STATUS } from '../../../foundation/copy/index.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { Spinner } from '../../../foundation/kit/feedback/spinner.tsx'
import { ConnectionRow } from '../connection-row.tsx'
import { connectedLabel } from '../status-words.ts'
import { CLOUD_PROVIDERS } from './cloud-providers.ts'
import type { CloudConnection } from './use-cloud-connection.ts'

interface CloudConnectorPanelProps {
  provider: CloudProviderId
  cloud: CloudConnection
  /** The status words of another way in, which count while there is no cloud connection. */
  otherwiseConnected?: string
  error?: string
  children?: ReactNode
}

/** A service that is connected through the account service. */
export function CloudConnectorPanel({
  provider,
  cloud,
  otherwiseConnected,
  error,
  children,
}: CloudConnectorPanelProps) {
  const { displayName, description, connectLabel } = CLOUD_PROVIDERS[provider]
  const { summary, connection, waiting, begin, disconnect } = cloud
  // A cloud connection wins over `otherwiseConnected`. If both are missing this stays undefined,
  // which gives the "not connected" words and leaves `good` false.
  const connectedAs = connection ? connectedLabel(connection.accountLabel) : otherwiseConnected
  // Label, busy state and click all follow this one choice. `begin` stops being pending once the
  // request succeeds; from then on `waiting` keeps the button disabled, until the connection shows
  // up or the hook's 30 minutes run out.
  const call = connection ? disconnect : begin

  const button = (
    <BusyButton
      variant="outline"
      size="sm"
      className="mt-1.5 text-ui"
      disabled={waiting}
      busy={call.isPending}
      busyLabel={connection ? 'Disconnecting…' : 'Opening browser…'}
      onClick={() => call.mutate()}
    >
      {connection ? 'Disconnect' : connectLabel}
    </BusyButton>
  )

  return (
    <ConnectionRow
      title={displayName}
      description={description}
      status={connectedAs ?? CONNECTION_STATUS.notConnected}
      good={connectedAs !== undefined}
      action={button}
      error={error}
    >
      {waiting && (
        <p role="status" className="flex items-center gap-2 text-ui/4.5">
          <Spinner className="size-3.5 text-primary" />
          Finish connecting in your browser — this updates by itself.
        </p>
      )}
      {!connection && summary?.reason && (
        <p className="wrap-anywhere text-ui/4.5 text-warning">{summary.reason}</p>
      )}
      {children}
    </ConnectionRow>
  )
}
