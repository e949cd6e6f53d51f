import { TRPCError } from '@trpc/server'
import { BRAND } from '../../shared/brand.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { DbHandle } from '../db/index.ts'
import type { ThreadRegistry } from './tasks/thread-registry.ts'

/** A refusal whose sentence reaches the person. Any failure without a code reaches them as the general sentence. */
export const conflict = (message: string): TRPCError => new TRPCError({ code: 'CONFLICT', message })

export function assertWritable(db: DbHandle): void {
  if (db.readOnly) throw conflict(`${BRAND.name} opened your data read-only, so nothing can be changed.`)
}

export function assertNothingRunning(threads: Pick<ThreadRegistry, 'isAnyBusy'>, remedy: string): void {
  if (threads.isAnyBusy) throw conflict(`A task is running. ${remedy}`)
}

export const DISK_FULL = 'The disk is full. Free some space, then try again.'

/** Goes by the text, which is all that is left of a failure in the daemon. */
export const isDiskFull = (failure: string): boolean => /ENOSPC|database or disk is full/.test(failure)

/** Rethrows a failure; one that the person can mend by freeing space, as a sentence that reaches them. */
export function explainFullDisk(error: unknown): never {
  throw isDiskFull(errMessage(error)) ? conflict(DISK_FULL) : error
}
