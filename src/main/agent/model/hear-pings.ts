import type { Middleware } from '@anthropic-ai/sdk'

/**
 * The library keeps the provider's pings to itself. While a model writes a long file they are all that comes for
 * minutes, and whoever waits must hear them or take the answer for dead.
 */
export function hearPings(onPing: () => void): Middleware {
  return async (request, next) => {
    const response = await next(request)
    if (!response.body) return response
    const listening = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, passedOn) {
        if (Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength).includes('event: ping')) onPing()
        passedOn.enqueue(chunk)
      },
    })
    return new Response(response.body.pipeThrough(listening), response)
  }
}
