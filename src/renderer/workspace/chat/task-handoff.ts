import { useLocation } from 'react-router'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'

/** A new task's first message, on its way from the home screen in the navigation state under `handoff`. */
export interface TaskHandoff {
  clientMessageId: string
  parts: MessagePart[]
  /** Stands in the header until the task's record has loaded. */
  title: string
  send: boolean
}

export const useTaskHandoff = (): TaskHandoff | undefined => useLocation().state?.handoff
