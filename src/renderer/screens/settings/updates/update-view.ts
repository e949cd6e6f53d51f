import type { UpdatePhase, UpdateState } from '../../../../shared/application.ts'
import { COPY } from '../../../foundation/copy/index.ts'

const TEXT = COPY.customize.sections.settings.updates

const ACTION_LABELS: Record<UpdatePhase, string> = {
  idle: TEXT.check,
  checking: TEXT.checking,
  available: TEXT.downloading,
  downloading: TEXT.downloading,
  downloaded: TEXT.restart,
  blocked_by_work: TEXT.restart,
  installing: TEXT.restarting,
  not_available: TEXT.upToDate,
  error: TEXT.check,
}

export const updateActionLabel = ({ phase }: UpdateState): string => ACTION_LABELS[phase]

/** What pressing the button does; null while there is nothing to press it for. */
export function updateAction({ phase, detail, busyReason }: UpdateState): 'check' | 'install' | null {
  switch (phase) {
    case 'idle':
      // The detail of an idle updater says why this build gets no updates.
      return detail ? null : 'check'
    case 'not_available':
    case 'error':
      return 'check'
    case 'downloaded':
    case 'blocked_by_work':
      return busyReason ? null : 'install'
    case 'checking':
    case 'available':
    case 'downloading':
    case 'installing':
      return null
  }
}

export function updateNote({ phase, version, detail, busyReason }: UpdateState): string | undefined {
  switch (phase) {
    case 'idle':
      return detail
    case 'available':
      return version && TEXT.notes.available(version)
    case 'downloading':
      return TEXT.notes.downloading
    case 'not_available':
      return TEXT.notes.upToDate
    case 'installing':
      return TEXT.notes.installing
    case 'downloaded':
    case 'blocked_by_work':
      if (busyReason) return TEXT.notes.blocked
      // The detail says that a restart or a later check has failed.
      return detail ?? (version && TEXT.notes.ready(version))
    case 'checking':
    case 'error':
      return undefined
  }
}

/** The updater's own failure, or else that of the request to check. */
export function updateFailure({ phase, detail }: UpdateState, checkError: Error | null): string | undefined {
  if (phase === 'error') return detail || TEXT.notes.failed
  return checkError ? checkError.message.trim() || TEXT.notes.failed : undefined
}
