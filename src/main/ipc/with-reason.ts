import { TRPCError } from '@trpc/server'

/**
 * For services whose failures are written for the person. A failure without a code would reach the page as the
 * general sentence; this one keeps its own, or says `otherwise` when it has none.
 */
export async function withReason<T>(
  code: TRPCError['code'],
  work: () => Promise<T>,
  otherwise?: string,
): Promise<T> {
  try {
    return await work()
  } catch (cause) {
    const message = cause instanceof Error ? cause.message : ''
    if (cause instanceof TRPCError || !(message || otherwise)) throw cause
    throw new TRPCError({ code, message: message || otherwise, cause })
  }
}
