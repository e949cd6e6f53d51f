import { TRANSCRIPTION_ORIGIN } from '../../../shared/brand.ts'
import {
  MAX_AUDIO_BYTES,
  NO_VOICE_KEY,
  type TranscriptionInput,
  type TranscriptionResult,
} from '../../../shared/transcription.ts'
import { AudioTranscriptionError } from '../../ipc/audio-failure.ts'
import { sameOriginFetch } from '../same-origin-fetch.ts'

const TRANSCRIPTION_MODEL = 'gpt-transcribe'
const TIMEOUT_MS = 60_000

/** For each media type that a recorder gives: the type and file extension that the provider accepts. */
const UPLOADS = new Map([
  ['audio/webm', { type: 'audio/webm', extension: 'webm' }],
  ['audio/mp4', { type: 'audio/mp4', extension: 'm4a' }],
  ['audio/m4a', { type: 'audio/mp4', extension: 'm4a' }],
  ['audio/x-m4a', { type: 'audio/mp4', extension: 'm4a' }],
  ['audio/mpeg', { type: 'audio/mpeg', extension: 'mp3' }],
  ['audio/mp3', { type: 'audio/mpeg', extension: 'mp3' }],
  ['audio/ogg', { type: 'audio/ogg', extension: 'ogg' }],
  ['audio/wav', { type: 'audio/wav', extension: 'wav' }],
  ['audio/x-wav', { type: 'audio/wav', extension: 'wav' }],
])

interface KeySource {
  getApiKey(): Promise<string | null>
  noteAnswer(answer: Response): Promise<void>
}

/** Turns recordings into text with the person's own key, which is read anew each time. */
export class OpenAITranscriptionService {
  readonly #keys: KeySource
  readonly #fetch: typeof sameOriginFetch

  constructor(keys: KeySource, fetch = sameOriginFetch) {
    this.#keys = keys
    this.#fetch = fetch
  }

  async transcribe({
    audio,
    mimeType,
    durationMs,
    signal,
  }: TranscriptionInput): Promise<TranscriptionResult> {
    if (audio.byteLength === 0) fail('no_speech', 'No audio was captured. Try speaking a little longer.')
    if (audio.byteLength > MAX_AUDIO_BYTES) failTooLarge()
    const { type, extension } =
      UPLOADS.get(mimeType.toLowerCase().replace(/;.*/s, '').trim()) ??
      fail('unsupported_format', 'This microphone format is not supported.')
    const form = new FormData()
    form.append('file', new Blob([audio as Uint8Array<ArrayBuffer>], { type }), `dictation.${extension}`)
    form.append('model', TRANSCRIPTION_MODEL)
    form.append('response_format', 'json')
    const answer = await this.#request('/v1/audio/transcriptions', { method: 'POST', body: form }, signal)
    return {
      text: transcriptIn(answer),
      model: TRANSCRIPTION_MODEL,
      durationMs: Math.max(0, Math.floor(durationMs)),
    }
  }

  /** Fails when the stored key does not work. */
  async testConnection(signal?: AbortSignal): Promise<void> {
    await this.#request('/v1/models', {}, signal)
  }

  async #request(path: string, init: RequestInit, signal?: AbortSignal): Promise<string> {
    const key = (await this.#keys.getApiKey()) || fail('missing_key', NO_VOICE_KEY)
    const timeout = AbortSignal.timeout(TIMEOUT_MS)
    try {
      const response = await this.#fetch(`${TRANSCRIPTION_ORIGIN}${path}`, {
        ...init,
        headers: { authorization: `Bearer ${key}` },
        signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      })
      await this.#keys.noteAnswer(response)
      if (!response.ok) await failWith(response)
      return await response.text()
    } catch (error) {
      if (signal?.aborted || error instanceof AudioTranscriptionError) throw error
      // Without its cause, which can quote the header that holds the key.
      if (timeout.aborted) fail('network', 'Voice transcription timed out. Try a shorter recording.')
      fail('network', 'Voice transcription could not reach OpenAI. Check your connection and try again.')
    }
  }
}

function transcriptIn(answer: string): string {
  let text: unknown
  try {
    text = JSON.parse(answer)?.text
  } catch {
    fail('provider', 'OpenAI returned an unreadable transcription response.')
  }
  return (
    (typeof text === 'string' && text.trim()) ||
    fail('no_speech', 'No speech was detected. Try again closer to the microphone.')
  )
}

async function failWith(response: Response): Promise<never> {
  switch (response.status) {
    case 401:
    case 403:
      return fail('invalid_key', 'The OpenAI API key was rejected. Replace it in Settings.')
    case 413:
      return failTooLarge()
    case 429:
      if ((await response.text()).includes('insufficient_quota')) {
        const message =
          'Your OpenAI account has no credit left. Add some at platform.openai.com, then try again.'
        return fail('rate_limited', message)
      }
      return fail('rate_limited', 'OpenAI is temporarily rate-limiting voice input. Try again shortly.')
    default:
      return fail('provider', 'OpenAI could not transcribe that recording. Try again.')
  }
}

function failTooLarge(): never {
  fail('too_large', 'That recording is too long. Keep voice input under five minutes.')
}

function fail(code: AudioTranscriptionError['code'], message: string): never {
  throw new AudioTranscriptionError(code, message)
}
