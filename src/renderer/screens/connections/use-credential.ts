import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'

interface CredentialCalls {
  save: (credential: string) => Promise<unknown>
  remove: () => Promise<unknown>
  /** Reads again what is stored. A save that fails may have changed that too. */
  refresh: () => Promise<unknown>
}

/** The field, save and removal of one key or token. The main process never returns a stored secret. */
export function useCredential(calls: CredentialCalls) {
  const [value, onChange] = useState('')
  const save = useMutation({
    mutationFn: calls.save,
    // The cache would otherwise hold the secret for minutes after the screen has gone.
    gcTime: 0,
    onSuccess: () => onChange(''),
    onSettled: () => calls.refresh(),
  })
  const remove = useMutation({ mutationFn: calls.remove, onSuccess: () => calls.refresh() })
  return { field: { value, onChange }, save, remove }
}
