import type { PlatformError } from './contract.ts'

/** The one kind of error that callers of this layer may branch on. */
export function fault(code: PlatformError['code'], message: string, cause?: unknown): PlatformError {
  return Object.assign(new Error(message, cause === undefined ? undefined : { cause }), { code })
}
