export const RELEASE_CHANNELS = ['stable', 'beta', 'canary', 'dev'] as const
export type ReleaseChannel = (typeof RELEASE_CHANNELS)[number]

export function resolveChannel(env: NodeJS.ProcessEnv, isPackaged: boolean): ReleaseChannel {
  const wished = env.ORVO_CHANNEL?.trim().toLowerCase()
  return RELEASE_CHANNELS.find(channel => channel === wished) ?? (isPackaged ? 'stable' : 'dev')
}
