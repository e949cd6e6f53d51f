import { BRAND } from '../brand.ts'

export const DISK_FULL = 'The disk is full. Free some space, then try again.'
export const READ_ONLY = `${BRAND.name} opened your data read-only, so nothing can be changed.`
export const DAMAGED = 'Part of your data is damaged and cannot be read.'

/** Goes by the text, which is all that is left of a failure in the daemon. */
export const isDiskFull = (failure: string): boolean => /ENOSPC|database or disk is full/.test(failure)

/** The sentence for what the storage refused, which can befall any procedure. */
export function explainStorageFailure(failure: string): string | undefined {
  if (isDiskFull(failure)) return DISK_FULL
  if (failure.includes('database disk image is malformed')) return DAMAGED
  return failure.includes('attempt to write a readonly database') ? READ_ONLY : undefined
}
