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

export interface ConnectorStatus {
  id: string
  label: string
  state: 'connected' | 'needs-setup' | 'unavailable' | 'revoked'
  accountLabel?: string
  /** What the connection may do, in words for the person. */
  scopes: string[]
  reason?: string
}

export interface CloudConnections {
  available: boolean
  reason?: string
  connections: { provider: CloudProviderId; accountLabel: string | null; connectedAt: number }[]
}
