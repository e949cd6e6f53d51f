/*
 * Picks between two looks for a provider that has no other way in: a plain row saying why it can't
 * be used, or the full connect panel. Both draw on one `useCloudConnection` call, made before the
 * choice because hooks must run on every render.
 */
import type { CloudProviderId } from '../../../../shared/connections.ts'
import { CONNECTION_STATUS } from '../../../foundation/copy/index.ts'
import { ConnectionRow } from '../connection-row.tsx'
import { credentialErrorText } from '../status-words.ts'
import { CloudConnectorPanel } from './cloud-connector-panel.tsx'
import { CLOUD_PROVIDERS } from './cloud-providers.ts'
import { useCloudConnection } from './use-cloud-connection.ts'

/** A service that can be reached only through the account service. */
export function CloudProviderRow({ provider }: { provider: CloudProviderId }) {
  const { displayName, unavailableNote, connectError } = CLOUD_PROVIDERS[provider]
  const cloud = useCloudConnection(provider)
  const { summary, status } = cloud

  // Only an explicit `false` counts. While the summary is still loading it is undefined, and the
  // panel is shown.
  if (summary?.available === false) {
    const why = summary.reason ?? status?.reason ?? unavailableNote
    return <ConnectionRow title={displayName} description={why} status={CONNECTION_STATUS.notAvailable} />
  }
  const error = credentialErrorText(cloud.error, status?.reason ?? connectError)
  return <CloudConnectorPanel provider={provider} cloud={cloud} error={error} />
}
