/*
 * Shows the controls of one dictation, chosen by the phase that `useDictation` reports. Idle shows
 * the microphone alone; every other phase adds cancel, the waveform, a clock or status word, and
 * two ways to finish. Both ways call `stop` and differ only in `sendNow`, which decides whether
 * the transcript is to be sent or left for review. Cancel stays enabled in each busy phase, while
 * the finishing buttons work only during recording.
 */
import { ArrowUp, Check, Mic, X } from 'lucide-react'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { chordHint } from '../../foundation/shortcuts/index.ts'
import { RecordingClock } from './recording-clock.tsx'
import type { Dictation } from './use-dictation.ts'
import { Waveform } from './waveform.tsx'

const DICTATE_CHORD = chordHint('ctrl+space')
const CANCEL_CHORD = chordHint('escape')
const ROUND = { size: 'icon', shape: 'pill' } as const
/**
 * Has no entry for `idle`, so it may be read only after that phase has been ruled out.
 */
const STATUS = { starting: 'Starting voice input', recording: 'Recording', transcribing: 'Transcribing' }

export function DictationControl({
  state,
  start,
  stop,
  cancel,
  disabled,
}: Dictation & { disabled: boolean }) {
  // Taken apart in one `const`, so that a test on `phase` also narrows `capture`; `capture.stream`
  // below type-checks because of it. During transcription a capture keeps the clock on its last
  // reading, while a resent recording has none and shows a word instead.
  const { phase, capture } = state
  const recording = phase === 'recording'
  // The microphone and the review button are one element, so that the keyboard's focus survives a dictation.
  return (
    <>
      {phase !== 'idle' && (
        <>
          <span role="status" className="sr-only">
            {STATUS[phase]}
          </span>
          <IconButton
            {...ROUND}
            label="Cancel voice input"
            tooltip="Cancel"
            keys={CANCEL_CHORD}
            onClick={cancel}
          >
            <X />
          </IconButton>
          <Waveform stream={recording ? capture.stream : undefined} />
          <span className="px-1 text-xs tabular-nums">
            {capture ? (
              <RecordingClock startedAt={capture.startedAt} running={recording} />
            ) : (
              `${phase === 'starting' ? 'Starting' : 'Transcribing'}…`
            )}
          </span>
        </>
      )}
      {phase === 'idle' ? (
        <IconButton
          {...ROUND}
          label="Start voice input"
          tooltip="Dictate"
          keys={DICTATE_CHORD}
          disabled={disabled}
          onClick={start}
        >
          <Mic />
        </IconButton>
      ) : (
        <IconButton
          {...ROUND}
          label={phase === 'transcribing' ? 'Transcribing voice input' : 'Transcribe for review'}
          tooltip="Transcribe for review"
          keys={DICTATE_CHORD}
          variant="secondary"
          disabled={!recording}
          onClick={() => stop({ sendNow: false })}
        >
          {recording ? <Check /> : <Spinner />}
        </IconButton>
      )}
      {phase !== 'idle' && (
        <IconButton
          {...ROUND}
          label="Transcribe and send"
          variant="default"
          disabled={!recording}
          onClick={() => stop({ sendNow: true })}
        >
          <ArrowUp />
        </IconButton>
      )}
    </>
  )
}
