import { BRAND } from '../brand.ts'

export const DISK_FULL = 'The disk is full. Free some space, then try again.'
/** Finds it in the text of a failure. */
export const DISK_FULL_ERROR = /ENOSPC|database or disk is full/
export const READ_ONLY = `${BRAND.name} opened your data read-only, so nothing can be changed.`
export const DAMAGED = 'Part of your data is damaged and cannot be read.'

/** The sentence for what the storage refused, which can befall any procedure. */
export function explainStorageFailure(failure: string): string | undefined {
  if (DISK_FULL_ERROR.test(failure)) return DISK_FULL
  if (failure.includes('database disk image is malformed')) return DAMAGED
  return failure.includes('attempt to write a readonly database') ? READ_ONLY : undefined
}
