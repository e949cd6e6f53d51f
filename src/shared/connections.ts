export const CLOUD_PROVIDER_IDS = [
  'github',
  'google-drive',
  'gmail',
  'google-calendar',
  'slack',
  'notion',
  'linear',
] as const
export type CloudProviderId = (typeof CLOUD_PROVIDER_IDS)[number]
export type MacAppId = 'macos-mail' | 'macos-calendar' | 'macos-reminders'

/** What the person calls the services and apps, by the id of their connector. */
export const CONNECTOR_LABELS: Record<CloudProviderId | MacAppId, string> = {
  github: 'GitHub',
  'google-drive': 'Google Drive',
  gmail: 'Gmail',
  'google-calendar': 'Google Calendar',
  slack: 'Slack',
  notion: 'Notion',
  linear: 'Linear',
  'macos-mail': 'Mail',
  'macos-calendar': 'Calendar',
  'macos-reminders': 'Reminders',
}

/** What an operation does, for the person: "messages.send" of "gmail" is "send messages in Gmail". */
export function operationWords(connector: string, operation: string): string {
  const [verb = '', ...nouns] = operation.split('.').reverse()
  const words = [verb.replace(/[A-Z]/g, start => ` ${start.toLowerCase()}`).trim(), ...nouns]
  const labels: Record<string, string | undefined> = CONNECTOR_LABELS
  return `${words.join(' ')} in ${labels[connector] ?? connector}`
}

export interface ConnectorStatus {
  id: string
  label: string
  state: 'connected' | 'needs-setup' | 'unavailable' | 'revoked'
  accountLabel?: string
  /** What the connection may do, in words for the agent. They grant nothing. */
  scopes: string[]
  reason?: string
}

export interface CloudConnections {
  available: boolean
  reason?: string
  connections: { provider: CloudProviderId; accountLabel: string | null; connectedAt: number }[]
}
