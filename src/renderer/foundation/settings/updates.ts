import { useEffect, useRef, useState } from 'react'
import type { UpdateState } from '../../../shared/application.ts'
import { COPY } from '../copy/index.ts'
import { toast } from '../kit/feedback/toaster.tsx'
import { mutatePath, subscribePath } from '../link/index.ts'

const IDLE: UpdateState = { phase: 'idle' }

export function useUpdateState(): UpdateState {
  const [state, setState] = useState(IDLE)
  useEffect(() => subscribePath('updates.watch', undefined, { next: setState }), [])
  return state
}

export function requestUpdateInstall(): void {
  mutatePath('updates.installNow').catch(() => {
    // What became of it reaches every screen as the next update state.
  })
}

/** Announces each downloaded version once. The settings screens show it in a row of their own instead. */
export function useUpdateReadyToast(onSettings: boolean): void {
  const { phase, version = '', busyReason } = useUpdateState()
  const announced = useRef(new Set<string>())
  const ready = phase === 'downloaded' && !busyReason && !onSettings
  useEffect(() => {
    if (!ready || announced.current.has(version)) return
    announced.current.add(version)
    const { notes, restart } = COPY.customize.sections.settings.updates
    toast(notes.ready(version), { action: { label: restart, onClick: requestUpdateInstall } })
  }, [ready, version])
}
