import type { ReleaseChannel } from '../../shared/settings.ts'

const RELEASE_CHANNELS: readonly ReleaseChannel[] = ['stable', 'beta', 'canary', 'dev']

export function resolveChannel(env: NodeJS.ProcessEnv, isPackaged: boolean): ReleaseChannel {
  const wished = env.ORVO_CHANNEL?.trim().toLowerCase()
  return RELEASE_CHANNELS.find(channel => channel === wished) ?? (isPackaged ? 'stable' : 'dev')
}
