/*
 * Wraps the open, reveal and export requests for one file as mutations, with a `saved` flag that
 * clears itself after a while.
 */
import { useMutation } from '@tanstack/react-query'
import { useEffect } from 'react'
import { DURATION } from '../../foundation/clipboard.ts'
import { mutatePath } from '../../foundation/link/index.ts'

/** The ways in which a file leaves the application. */
export function useFileActions(file: { conversationId: string; artifactId: string }) {
  const open = useMutation({ mutationFn: () => mutatePath('artifacts.open', file) })
  const reveal = useMutation({ mutationFn: () => mutatePath('artifacts.reveal', file) })
  const save = useMutation({ mutationFn: () => mutatePath('artifacts.export', file) })

  const saved = save.data?.exported === true
  // Resetting the mutation drops its data, which turns `saved` false again. The cleanup stops the
  // timer if the component goes away or a new save starts first.
  useEffect(() => {
    if (!saved) return
    const timer = setTimeout(save.reset, DURATION.copyFeedback)
    return () => clearTimeout(timer)
  }, [saved, save.reset])

  return { open, reveal, save, saved }
}

export type FileActions = ReturnType<typeof useFileActions>
