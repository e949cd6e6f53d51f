/**
 * Gives the failures of an office call one class whose code callers can branch on: "timeout", for
 * one, may cost a call only its render.
 */
export type OfficeErrorCode =
  | 'invalid_spec'
  | 'invalid_ooxml'
  | 'conversion_failed'
  | 'rasterization_failed'
  | 'generation_failed'
  | 'aborted'
  | 'timeout'
  | 'unsafe_cleanup'

/** The agent reads the code and the message, and corrects its call by them. */
export class OfficeGenerationError extends Error {
  override readonly name = 'OfficeGenerationError'
  readonly code: OfficeErrorCode

  constructor(code: OfficeErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

export const cancelled = () => new OfficeGenerationError('aborted', 'Office generation was cancelled.')

export const timedOut = () => new OfficeGenerationError('timeout', 'Office generation timed out.')

/**
 * Throws by itself, so a check can be a plain statement with the valid case going on below it.
 */
export function invalid(message: string): never {
  throw new OfficeGenerationError('invalid_spec', message)
}
