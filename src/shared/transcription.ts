export const NO_VOICE_KEY = 'Voice input needs an OpenAI API key. Add one in Settings.'

/** The longest recording that the provider takes. */
export const MAX_AUDIO_BYTES = 20 * 1024 * 1024

export interface TranscriptionInput {
  audio: Uint8Array
  mimeType: string
  durationMs: number
  signal?: AbortSignal
}
export interface TranscriptionResult {
  text: string
  model: string
  durationMs: number
}
