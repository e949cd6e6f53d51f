/*
 * Builds the `api` object that the page sees and hands it over through the platform bridge. Calls
 * that carry messages, files or text are checked here before they go out on their channel; links
 * and window kinds that come in are checked before listeners get them. Links share a queue and a
 * set of listeners, so that one that comes early waits for the first listener.
 */
import { bridge } from '../platform/bridge.ts'
import {
  IMPORT_FILES_CHANNEL,
  MAX_COPIED_CHARS,
  MAX_DROPPED_FILES,
  NAVIGATE_CHANNEL,
  type PageBridge,
  WINDOW_KIND_CHANNEL,
  WINDOW_KINDS,
  type WindowKind,
  WRITE_TEXT_CHANNEL,
} from '../shared/ipc/page-bridge.ts'
import {
  isClientMessage,
  PROCEDURE_CHANNEL,
  PROCEDURE_REPLY_CHANNEL,
  type ServerMessage,
} from '../shared/ipc/procedure-messages.ts'
import type { ArtifactRef } from '../shared/tasks/message-parts.ts'

const { os, arch, versions } = bridge

const isWindowKind = (value: unknown): value is WindowKind => WINDOW_KINDS.some(kind => kind === value)
const asked = new URLSearchParams(location.search).get('window')
/**
 * A missing or unknown `window` parameter falls back to 'main', so there is a kind before any
 * message arrives.
 */
const windowKind = isWindowKind(asked) ? asked : 'main'

/** Where links lead that come before the interface listens: it needs a moment to draw itself first. */
const missed: { path: string }[] = []
const navigators = new Set<(to: { path: string }) => void>()
bridge.on(NAVIGATE_CHANNEL, payload => {
  const path = (payload as { path?: unknown } | null)?.path
  if (typeof path !== 'string' || !path.startsWith('/')) return
  if (navigators.size === 0) missed.push({ path })
  for (const navigate of navigators) navigate({ path })
})

const api: PageBridge = {
  procedures: {
    send(message) {
      if (!isClientMessage(message)) return false
      bridge.send(PROCEDURE_CHANNEL, message)
      return true
    },
    onMessage: listener => bridge.on(PROCEDURE_REPLY_CHANNEL, message => listener(message as ServerMessage)),
  },
  platform: { os, arch, isMac: os === 'darwin' },
  versions: {
    shellVersion: versions.shell,
    engineVersion: versions.engine,
    runtimeVersion: versions.runtime,
  },
  app: {
    onNavigate(listener) {
      navigators.add(listener)
      // `splice(0)` empties the queue, so a second listener does not get the same links again.
      // With '/a' and '/b' waiting, the first one gets both in that order, once `onNavigate` has
      // returned.
      for (const to of missed.splice(0)) queueMicrotask(() => listener(to))
      return () => navigators.delete(listener)
    },
  },
  attachments: {
    async importDroppedFiles(conversationId, files) {
      if (!Array.isArray(files) || files.length === 0) return []
      if (files.length > MAX_DROPPED_FILES)
        throw new Error(`Add no more than ${MAX_DROPPED_FILES} files at once.`)
      const paths = await Promise.all(files.map(file => bridge.pathOf(file)))
      // One unreadable item rejects the whole drop before the host is asked, so nothing is
      // imported in part.
      if (paths.includes('')) {
        throw new Error('That item could not be read from your Mac. Drag files from Finder and try again.')
      }
      return (await bridge.ask(IMPORT_FILES_CHANNEL, { conversationId, paths })) as ArtifactRef[]
    },
  },
  clipboard: {
    async writeText(text) {
      if (typeof text !== 'string' || text.length > MAX_COPIED_CHARS) {
        throw new Error('Clipboard text is invalid.')
      }
      await bridge.ask(WRITE_TEXT_CHANNEL, { text })
    },
  },
  windowKind,
  onWindowKind(listener) {
    // The listener first hears the kind found at load, then later ones; `windowKind` itself does
    // not change.
    queueMicrotask(() => listener(windowKind))
    return bridge.on(WINDOW_KIND_CHANNEL, kind => {
      if (isWindowKind(kind)) listener(kind)
    })
  },
}

bridge.expose('api', api)
