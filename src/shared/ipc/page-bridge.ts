import type { ArtifactRef } from '../tasks/message-parts.ts'
import type { ClientMessage, ServerMessage } from './procedure-messages.ts'

/** What the main process pushes to the page, and what the bridge asks of it beside the procedures. */
export const NAVIGATE_CHANNEL = 'app:navigate'
export const WINDOW_KIND_CHANNEL = 'app:window-kind'
export const IMPORT_FILES_CHANNEL = 'attachments:import-dropped-files'
export const WRITE_TEXT_CHANNEL = 'clipboard:write-text'

export const MAX_DROPPED_FILES = 32
export const MAX_COPIED_CHARS = 4_000_000

export const WINDOW_KINDS = ['main', 'overlay', 'panel', 'surface'] as const
export type WindowKind = (typeof WINDOW_KINDS)[number]

/** All that the page can reach beyond itself, as its global `api`. What listens returns the function that stops it. */
export interface PageBridge {
  readonly procedures: {
    /** False when the message is malformed; nothing is sent then. */
    send(message: ClientMessage): boolean
    /** Hears every answer to this page. */
    onMessage(listener: (message: ServerMessage) => void): () => void
  }
  readonly platform: { readonly os: string; readonly arch: string; readonly isMac: boolean }
  readonly versions: {
    readonly shellVersion: string
    readonly engineVersion: string
    readonly runtimeVersion: string
  }
  readonly app: {
    /** Hears where a link from outside, or a notification, leads. */
    onNavigate(listener: (to: { path: string }) => void): () => void
  }
  readonly attachments: {
    importDroppedFiles(conversationId: string, files: File[]): Promise<ArtifactRef[]>
  }
  readonly clipboard: { writeText(text: string): Promise<void> }
  readonly windowKind: WindowKind
  onWindowKind(listener: (kind: WindowKind) => void): () => void
}
