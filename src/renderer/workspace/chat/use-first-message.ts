import { useEffect, useEffectEvent, useRef } from 'react'
import { useNavigate } from 'react-router'
import { type TaskHandoff, useTaskHandoff } from './task-handoff.ts'

/** Hands on a new task's first message once, and takes it out of the history so that going back or reloading cannot. */
export function useFirstMessage(onMessage: (handoff: TaskHandoff) => void): void {
  const handoff = useTaskHandoff()
  const navigate = useNavigate()
  const consumedId = useRef<string>(undefined)
  const consume = useEffectEvent((message: TaskHandoff) => {
    consumedId.current = message.clientMessageId
    onMessage(message)
    navigate('.', { replace: true })
  })
  useEffect(() => {
    if (handoff && handoff.clientMessageId !== consumedId.current) consume(handoff)
  }, [handoff])
}
