/*
 * Settles which release channel a build runs as and which update feed that channel reads.
 */
import type { ReleaseChannel } from '../../shared/settings/settings.ts'

export const RELEASE_CHANNELS = ['stable', 'beta', 'canary', 'dev'] as const satisfies ReleaseChannel[]

export function resolveChannel(env: NodeJS.ProcessEnv, isPackaged: boolean): ReleaseChannel {
  const requested = env.ORVO_CHANNEL?.trim().toLowerCase()
  // A missing or unknown request is not an error: packaged builds become stable, others dev.
  return RELEASE_CHANNELS.find(channel => channel === requested) ?? (isPackaged ? 'stable' : 'dev')
}

/** Whose updates a channel gets: only two are published. */
export const feedChannel = (channel: ReleaseChannel): 'stable' | 'canary' =>
  channel === 'canary' || channel === 'dev' ? 'canary' : 'stable'
