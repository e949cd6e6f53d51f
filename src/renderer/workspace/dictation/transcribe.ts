import { MAX_AUDIO_BYTES } from '../../../shared/transcription.ts'
import { mutatePath, ProcedureClientError } from '../../foundation/link/index.ts'
import type { Recording } from './capture.ts'

/** A multiple of 3, so that no slice is padded and all of them join into one Base64 text. */
const SLICE_BYTES = 32_766

export async function transcribe({ audio, durationMs }: Recording): Promise<string> {
  if (audio.size === 0) throw new Error('No audio was captured. Try speaking a little longer.')
  if (audio.size > MAX_AUDIO_BYTES) {
    throw new Error('That recording is too long. Keep voice input under five minutes.')
  }
  const audioBase64 = toBase64(new Uint8Array(await audio.arrayBuffer()))
  const { text } = await mutatePath('audio.transcribe', { audioBase64, mimeType: audio.type, durationMs })
  return text
}

/** Whether the fault lay with the connection, the provider or the key, and not with the recording. */
export const mayWorkLater = (error: unknown): boolean =>
  error instanceof ProcedureClientError &&
  !['BAD_REQUEST', 'PAYLOAD_TOO_LARGE'].includes(error.data?.code ?? '')

function toBase64(bytes: Uint8Array): string {
  let encoded = ''
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    encoded += btoa(String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES)))
  }
  return encoded
}
