import { useCallback, useSyncExternalStore } from 'react'
import { readString, subscribeToKey, writeString } from '../../foundation/storage/index.ts'
import { withoutSubmitted } from './draft-text.ts'

/** Returns whether the message was accepted. */
export type Submit = (message: { text: string }) => Promise<boolean>

export const readDraft = (draftKey: string): string => readString(draftKey, '')

/** The stored draft is the field's only copy of its text: whoever writes the key changes what the field shows. */
export function useDraft(draftKey: string): string {
  const subscribe = useCallback((onChange: () => void) => subscribeToKey(draftKey, onChange), [draftKey])
  return useSyncExternalStore(subscribe, () => readDraft(draftKey))
}

/** Submits the draft, and takes the submitted text out of it once that is accepted. */
export async function submitDraft(draftKey: string, submit: Submit): Promise<boolean> {
  const text = readDraft(draftKey).trim()
  const accepted = await submit({ text })
  if (accepted) writeString(draftKey, withoutSubmitted(readDraft(draftKey), text))
  return accepted
}
