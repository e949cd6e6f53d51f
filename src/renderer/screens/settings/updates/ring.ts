/*
 * Folds the release channels into the two choices on offer and finds the label that belongs to a
 * channel.
 */
import type { ReleaseChannel } from '../../../../shared/settings/settings.ts'
import { COPY } from '../../../foundation/copy/index.ts'

/** Of the four release channels the person is offered two. */
export const RING_OPTIONS = COPY.customize.sections.settings.updates.channelOptions
export type Ring = (typeof RING_OPTIONS)[number]['value']

export const toRing = (channel: ReleaseChannel): Ring =>
  channel === 'canary' || channel === 'dev' ? 'canary' : 'stable'

export function ringLabel(channel: ReleaseChannel): string {
  // The labels are taken by position, so stable has to stay first in the copy and canary second.
  const [stable, canary] = RING_OPTIONS
  return toRing(channel) === 'canary' ? canary.label : stable.label
}
