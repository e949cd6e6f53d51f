import type { ClientMessage, ServerMessage } from './procedure-messages.ts'

/** All that the page can reach beyond itself, as its global `api`. */
export interface PageBridge {
  readonly procedures: {
    /** False when the message is malformed; nothing is sent then. */
    send(message: ClientMessage): boolean
    /** Hears every answer to this page; returns the function that stops it. */
    onMessage(listener: (message: ServerMessage) => void): () => void
  }
  readonly platform: { readonly os: string; readonly arch: string; readonly isMac: boolean }
  readonly versions: {
    readonly shellVersion: string
    readonly engineVersion: string
    readonly runtimeVersion: string
  }
}
