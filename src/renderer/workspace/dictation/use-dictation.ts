import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { NO_VOICE_KEY } from '../../../shared/transcription.ts'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import { queryPath } from '../../foundation/link/index.ts'
import { useStableActions } from '../use-stable-actions.ts'
import { useUnmounted } from '../use-unmounted.ts'
import { type Capture, microphoneError, type Recording, startCapture } from './capture.ts'
import { mayWorkLater, transcribe } from './transcribe.ts'

type DictationState =
  | { phase: 'idle' | 'starting'; capture?: undefined }
  | { phase: 'recording'; capture: Capture }
  /** Without a capture it is an earlier recording that is sent again. */
  | { phase: 'transcribing'; capture?: Capture }

interface DictationFailure {
  text: string
  /** Transcribes the same recording once more, if that may help. */
  retry?: () => void
}

interface DictationOptions {
  disabled: boolean
  /** May send the message; dictation stays busy until it settles. */
  onTranscript: (text: string, sendNow: boolean) => Promise<void>
  /** However it ended. */
  onEnd: () => void
}

const IDLE: DictationState = { phase: 'idle' }

/**
 * One dictation at a time, from the microphone to the transcript. Each has an abort signal of its own, so that what a
 * cancelled one still brings (the microphone, a transcript, a failure) never disturbs the next. What was submitted
 * reaches its task also when the person has left that.
 */
export function useDictation({ disabled, ...options }: DictationOptions) {
  const [state, setState] = useState(IDLE)
  const [failure, setFailure] = useState<DictationFailure>()
  const current = useRef<{ abort: AbortController; sendNow: boolean }>(undefined)
  const unmounted = useUnmounted()
  const host = useStableActions({ onTranscript: options.onTranscript, onEnd: options.onEnd })

  function end(): void {
    setState(IDLE)
    if (!unmounted.current) host.onEnd()
  }

  async function dictate(take: (signal: AbortSignal) => Promise<Recording>, sendNow = false): Promise<void> {
    const dictation = { abort: new AbortController(), sendNow }
    const { signal } = dictation.abort
    current.current = dictation
    setFailure(undefined)
    let recording: Recording | undefined
    try {
      recording = await take(signal)
      if (signal.aborted) return
      const text = await transcribe(recording)
      if (!signal.aborted) await host.onTranscript(text, dictation.sendNow)
    } catch (error) {
      const kept = mayWorkLater(error) ? recording : undefined
      const retry = kept && (() => resend(kept, dictation.sendNow))
      const text = microphoneError(error)
      if (signal.aborted) return
      if (!unmounted.current) setFailure({ text, retry })
      else toast.error(text, retry && { duration: Infinity, action: { label: 'Try again', onClick: retry } })
    } finally {
      if (!signal.aborted) end()
    }
  }

  function start(): void {
    if (disabled || state.phase !== 'idle') return
    setState({ phase: 'starting' })
    void dictate(async signal => {
      // Asked first, so that nobody speaks for five minutes in vain.
      if ((await queryPath('audio.status')).state === 'absent') throw new Error(NO_VOICE_KEY)
      signal.throwIfAborted()
      const capture = await startCapture(signal)
      setState({ phase: 'recording', capture })
      const recording = await capture.recording
      if (!signal.aborted) setState({ phase: 'transcribing', capture })
      return recording
    })
  }

  function resend(recording: Recording, sendNow: boolean): void {
    setState({ phase: 'transcribing' })
    void dictate(async () => recording, sendNow)
  }

  function stop({ sendNow }: { sendNow: boolean }): void {
    if (state.phase !== 'recording' || !current.current) return
    current.current.sendNow = sendNow
    setState({ phase: 'transcribing', capture: state.capture })
    state.capture.stop()
  }

  function cancel(): void {
    current.current?.abort.abort()
    end()
  }

  /** For a person who has gone on by keyboard. A recording that can still be sent stays. */
  const dismissFailure = () => setFailure(current => (current?.retry ? current : undefined))

  // Not in the shortcut registry: this chord is Control on every platform, and goes by the physical key.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const cancels = event.key === 'Escape' && state.phase !== 'idle'
    const toggles = event.ctrlKey && !event.metaKey && event.code === 'Space' && !event.repeat
    if (!cancels && !toggles) return
    event.preventDefault()
    event.stopPropagation()
    if (cancels) cancel()
    else if (state.phase === 'idle') start()
    else stop({ sendNow: false })
  })

  const dropUnsubmitted = useEffectEvent(() => {
    if (state.phase !== 'transcribing') current.current?.abort.abort()
  })

  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    window.addEventListener('keydown', listener, true)
    return () => {
      window.removeEventListener('keydown', listener, true)
      dropUnsubmitted()
    }
  }, [])

  return { state, failure, dismissFailure, start, stop, cancel }
}

export type Dictation = ReturnType<typeof useDictation>
