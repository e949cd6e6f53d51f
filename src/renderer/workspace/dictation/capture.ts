/*
 * Records the microphone into one audio blob and words the errors that can come of it.
 * `startCapture` obtains the stream and passes it to `record`, which returns at once with a handle
 * whose promise delivers the audio later. Stopping by hand, reaching the time limit and a recorder
 * error all settle that promise, and each path releases the microphone.
 */
import { BRAND } from '../../../shared/brand.ts'
import { errMessage } from '../../../shared/err-message.ts'

const MAX_RECORDING_MS = 300_000
const SLICE_MS = 250
/**
 * In order of preference: the first type the browser can record is used.
 */
const MIME_TYPES = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4']

export interface Recording {
  audio: Blob
  durationMs: number
}

/** A microphone that is being recorded. */
export interface Capture {
  stream: MediaStream
  startedAt: number
  stop(): void
  /** Settles when the recording ends, for whatever reason; the microphone is free by then. */
  recording: Promise<Recording>
}

/** Records until it is stopped, for five minutes at most. The signal frees the microphone at any moment. */
export async function startCapture(signal: AbortSignal): Promise<Capture> {
  if (!navigator.mediaDevices?.getUserMedia || typeof MediaRecorder === 'undefined') {
    throw new Error('Voice input is not available on this device.')
  }
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  })
  const release = () => {
    for (const track of stream.getTracks()) track.stop()
  }
  try {
    // The system may have asked the person for access, and they may have cancelled meanwhile.
    signal.throwIfAborted()
    // Ending the tracks also makes the recorder stop, so an aborted capture still settles its
    // `recording` promise. Callers must check the signal before they use the result.
    signal.addEventListener('abort', release)
    return record(stream, release)
  } catch (error) {
    release()
    throw error
  }
}

function record(stream: MediaStream, release: () => void): Capture {
  // Undefined when none is supported, which leaves the choice to the browser; the blob then takes
  // its type from the recorder.
  const preferredMimeType = MIME_TYPES.find(type => MediaRecorder.isTypeSupported(type))
  const recorder = new MediaRecorder(stream, { mimeType: preferredMimeType })
  recorder.start(SLICE_MS)
  const startedAt = Date.now()
  const stop = () => recorder.stop()
  const limit = setTimeout(stop, MAX_RECORDING_MS)
  const slices: Blob[] = []
  // The handlers are attached in the same synchronous run as `start`, so no event can fire before
  // they are there.
  const recording = new Promise<Recording>((resolve, reject) => {
    recorder.ondataavailable = ({ data }) => slices.push(data)
    recorder.onerror = () => reject(new Error('The microphone stopped unexpectedly. Try again.'))
    // The length is kept between 0 and 300,000 ms: a limit timer that fires late, at 300,120,
    // still reports 300,000, and a system clock set back reports 0.
    recorder.onstop = () =>
      resolve({
        audio: new Blob(slices, { type: recorder.mimeType || 'audio/webm' }),
        durationMs: Math.min(MAX_RECORDING_MS, Math.max(0, Date.now() - startedAt)),
      })
  }).finally(() => {
    clearTimeout(limit)
    release()
  })
  return { stream, startedAt, stop, recording }
}

export function microphoneError(error: unknown): string {
  // The subject is false for anything but a `DOMException`, which matches no case and ends in the
  // default.
  switch (error instanceof DOMException && error.name) {
    case 'NotAllowedError':
    case 'SecurityError':
      return `Microphone access is off. Allow it in System Settings for the program that started ${BRAND.name}, such as Terminal, then try again.`
    case 'NotFoundError':
      return 'No microphone was found on this Mac.'
    case 'NotReadableError':
      return 'The microphone is busy in another app. Close it there and try again.'
    default:
      return errMessage(error) || 'Voice input could not start.'
  }
}
