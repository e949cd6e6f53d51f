import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useStableActions } from '../use-stable-actions.ts'
import { type Capture, microphoneError, startCapture } from './capture.ts'
import { transcribe } from './transcribe.ts'

type DictationState =
  | { phase: 'idle' | 'starting'; capture?: undefined }
  | { phase: 'recording' | 'transcribing'; capture: Capture }

interface DictationOptions {
  disabled: boolean
  /** May send the message; dictation stays busy until it settles. */
  onTranscript: (text: string, sendNow: boolean) => Promise<void>
}

const IDLE: DictationState = { phase: 'idle' }

/**
 * One dictation at a time, from the microphone to the transcript. Each has an abort signal of its own, so that what a
 * cancelled one still brings (the microphone, a transcript, a failure) never disturbs the next.
 */
export function useDictation({ disabled, onTranscript }: DictationOptions) {
  const [state, setState] = useState(IDLE)
  const [error, setError] = useState<string>()
  const current = useRef<{ abort: AbortController; sendNow: boolean }>(undefined)
  const host = useStableActions({ onTranscript })

  async function start(): Promise<void> {
    if (disabled || state.phase !== 'idle') return
    const dictation = { abort: new AbortController(), sendNow: false }
    const { signal } = dictation.abort
    current.current = dictation
    setError(undefined)
    setState({ phase: 'starting' })
    try {
      const capture = await startCapture(signal)
      setState({ phase: 'recording', capture })
      const recording = await capture.recording
      if (signal.aborted) return
      setState({ phase: 'transcribing', capture })
      const text = await transcribe(recording)
      if (!signal.aborted) await host.onTranscript(text, dictation.sendNow)
    } catch (failure) {
      if (!signal.aborted) setError(microphoneError(failure))
    } finally {
      if (!signal.aborted) setState(IDLE)
    }
  }

  function stop({ sendNow }: { sendNow: boolean }): void {
    if (state.phase !== 'recording' || !current.current) return
    current.current.sendNow = sendNow
    setState({ phase: 'transcribing', capture: state.capture })
    state.capture.stop()
  }

  function cancel(): void {
    current.current?.abort.abort()
    setState(IDLE)
  }

  // Not in the shortcut registry: this chord is Control on every platform, and goes by the physical key.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const cancels = event.key === 'Escape' && state.phase !== 'idle'
    const toggles = event.ctrlKey && event.code === 'Space' && !event.repeat
    if (!cancels && !toggles) return
    event.preventDefault()
    event.stopPropagation()
    if (cancels) cancel()
    else if (state.phase === 'idle') start()
    else stop({ sendNow: false })
  })

  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    window.addEventListener('keydown', listener, true)
    return () => {
      window.removeEventListener('keydown', listener, true)
      current.current?.abort.abort()
    }
  }, [])

  return { state, error, start, stop, cancel }
}

export type Dictation = ReturnType<typeof useDictation>
