const PING_MS = 30_000

/** The daemon gives up a stream that stays silent; while nothing can be streamed, pings tell it that we are alive. */
export async function withKeepAlive<T>(
  wait: Promise<T>,
  relay: (event: { type: 'ping' }) => void,
): Promise<T> {
  const timer = setInterval(() => relay({ type: 'ping' }), PING_MS)
  try {
    return await wait
  } finally {
    clearInterval(timer)
  }
}
