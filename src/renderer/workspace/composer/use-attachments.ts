import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { getBridge, mutatePath } from '../../foundation/link/index.ts'
import { returnToMessageField } from '../../foundation/message-field.ts'

/** The files that go with the next message. `onOutcome` gets the error of a failed import, else no argument. */
export function useAttachments(conversationId: string, onOutcome: (failure?: unknown) => void) {
  const [list, replace] = useState<readonly ArtifactRef[]>([])

  function add(files: readonly ArtifactRef[]): void {
    replace(current => [...current, ...files])
    onOutcome()
    returnToMessageField()
  }

  /** How many dropped files are on their way, which can take long from a network drive. */
  const [importing, setImporting] = useState(0)

  async function importDropped(files: File[]): Promise<void> {
    const bridge = getBridge()
    if (!bridge) return onOutcome(new Error(COPY.attachments.unavailable))
    setImporting(count => count + files.length)
    await bridge.attachments.importDroppedFiles(conversationId, files).then(add, error => onOutcome(error))
    setImporting(count => count - files.length)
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
    importing,
    importDropped,
    remove: (...ids: string[]) => replace(current => current.filter(({ id }) => !ids.includes(id))),
    replace,
  }
}

export type Attachments = ReturnType<typeof useAttachments>
