/*
 * Turns the states of keys and connectors, and the errors of their calls, into the words on
 * screen. Each state is looked up in a table, and a connected connector can add its account's
 * name.
 */
import type { SecretStatus } from '../../../shared/accounts.ts'
import type { ConnectorStatus } from '../../../shared/connections.ts'
import { CONNECTION_STATUS, COPY } from '../../foundation/copy/index.ts'

/**
 * `Record` makes a new state a compile error until it has words. A `ready` key is stored but reads
 * as not tested.
 */
const KEY_STATE_LABEL: Record<SecretStatus['state'], string> = {
  absent: CONNECTION_STATUS.notConnected,
  ready: CONNECTION_STATUS.notTested,
  validated: CONNECTION_STATUS.connected,
  rejected: CONNECTION_STATUS.keyRejected,
  unavailable: CONNECTION_STATUS.keyUnavailable,
}

const CONNECTOR_STATE_LABEL: Record<ConnectorStatus['state'], string> = {
  connected: CONNECTION_STATUS.connected,
  'needs-setup': CONNECTION_STATUS.notConnected,
  unavailable: CONNECTION_STATUS.notAvailable,
  revoked: CONNECTION_STATUS.disconnected,
}

export const keyStatusLabel = (state: SecretStatus['state']): string => KEY_STATE_LABEL[state]

/** "Connected", followed by whatever is known of the connection. */
export const connectedLabel = (...details: (string | null | undefined)[]): string =>
  [CONNECTION_STATUS.connected, ...details].filter(Boolean).join(' · ')

export function connectorStatusLabel({ id, state, accountLabel }: ConnectorStatus): string {
  if (state !== 'connected') return CONNECTOR_STATE_LABEL[state]
  // An installed app is not connected to anything: the system asks the person when a task first uses it.
  if (id.startsWith('macos-')) return COPY.customize.sections.settings.connectedApps.available
  return connectedLabel(accountLabel)
}

/**
 * No error gives undefined, so the row shows no alert. A message of blanks alone trims to nothing
 * and gives way to `fallback`.
 */
export const credentialErrorText = (error: Error | null, fallback: string): string | undefined =>
  error ? error.message.trim() || fallback : undefined
