import type { CdpSession } from '../cdp/cdp-connection.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import { retryAfterCommit } from '../cdp/retry-after-commit.ts'

export interface Picture {
  /** A JPEG. */
  base64: string
  /** In device pixels. */
  width: number
  height: number
}

const JPEG_QUALITY = 90

/** Streams a page's pictures, one whenever it has changed. Returns the function that stops that. */
export function startScreencast(session: CdpSession, onPicture: (picture: Picture) => void): () => void {
  let running = true
  let newest = 0
  const unsubscribe = session.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
    // At once: the engine drops frames while it waits for this, and the dropped one may be the page's last.
    fireAndForget(session.send('Page.screencastFrameAck', { sessionId }))
    // The engine encodes several at a time, so an older one may come last. One that seems older by more than a
    // second is new: the clock was set back.
    const { timestamp = 0, deviceWidth, deviceHeight } = metadata
    if (timestamp < newest && timestamp > newest - 1) return
    newest = timestamp
    onPicture({ base64: data, width: deviceWidth, height: deviceHeight })
  })

  // Once started, a screencast lasts over navigations.
  fireAndForget(
    retryAfterCommit(async () => {
      if (!running) return
      await session.send('Page.startScreencast', {
        format: 'jpeg',
        quality: JPEG_QUALITY,
        sendLastFrame: true,
      })
    }),
  )

  return () => {
    running = false
    unsubscribe()
    fireAndForget(session.send('Page.stopScreencast'))
  }
}
