import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { mutatePath } from '../../foundation/link/index.ts'
import { returnToMessageField } from '../../foundation/message-field.ts'

/** The files that go with the next message. `onOutcome` gets the error of a failed import, else no argument. */
export function useAttachments(conversationId: string, onOutcome: (failure?: unknown) => void) {
  const [list, replace] = useState<readonly ArtifactRef[]>([])

  function add(files: readonly ArtifactRef[]): void {
    replace(current => [...current, ...files])
    onOutcome()
    returnToMessageField()
  }

  const picker = useMutation({
    mutationFn: () => mutatePath('artifacts.pickAttachments', { conversationId }),
    onSuccess: add,
    onError: error => onOutcome(error),
  })

  return {
    list,
    picking: picker.isPending,
    pick: () => picker.mutate(),
    add,
    remove: (...ids: string[]) => replace(current => current.filter(({ id }) => !ids.includes(id))),
    replace,
  }
}

export type Attachments = ReturnType<typeof useAttachments>
