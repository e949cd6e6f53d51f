import type { Middleware } from '@anthropic-ai/sdk'

/**
 * The client library swallows the provider's pings. While a model writes a long file they are all that arrives for
 * minutes, and without them the daemon would time the stream out.
 */
export function pingMiddleware(onPing: () => void): Middleware {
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
