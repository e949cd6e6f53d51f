/** The status words of every connection panel, row and list. */
export const CONNECTION_STATUS = {
  connected: 'Connected',
  notTested: 'Connected · not tested',
  notConnected: 'Not connected',
  notAvailable: 'Not available yet',
  keyUnavailable: 'Key unavailable on this Mac',
  disconnected: 'Disconnected',
} as const
