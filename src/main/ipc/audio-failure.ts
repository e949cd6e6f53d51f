import { TRPCError } from '@trpc/server'

const CODES = {
  missing_key: 'UNAUTHORIZED',
  invalid_key: 'UNAUTHORIZED',
  rate_limited: 'TOO_MANY_REQUESTS',
  too_large: 'PAYLOAD_TOO_LARGE',
  unsupported_format: 'BAD_REQUEST',
  no_speech: 'BAD_REQUEST',
  network: 'TIMEOUT',
  provider: 'BAD_GATEWAY',
} as const satisfies Record<string, TRPCError['code']>

/** Why a recording was not transcribed, in a sentence for the person. */
export class AudioTranscriptionError extends Error {
  override readonly name = 'AudioTranscriptionError'
  readonly code: keyof typeof CODES

  constructor(code: keyof typeof CODES, message: string) {
    super(message)
    this.code = code
  }
}

/** Hands the sentence on to the page; any other failure passes as it is, and stays in the log. */
export function asAudioProcedureError(failure: unknown): never {
  if (!(failure instanceof AudioTranscriptionError)) throw failure
  throw new TRPCError({ code: CODES[failure.code], message: failure.message, cause: failure })
}
