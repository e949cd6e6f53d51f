import { TRPCError } from '@trpc/server'
import { READ_ONLY } from '../../../shared/ipc/storage-failures.ts'
import type { DbHandle } from '../../db/index.ts'

/** A refusal whose sentence reaches the person. Any failure without a code reaches them as the general sentence. */
export const conflict = (message: string): TRPCError => new TRPCError({ code: 'CONFLICT', message })

export function assertWritable(db: DbHandle): void {
  if (db.readOnly) throw conflict(READ_ONLY)
}
