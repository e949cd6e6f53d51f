import type { ContentScriptEvent } from '../pages/content-script-events.ts'

/** A DevTools binding, which exists only in the content script's world. */
declare const orvoEvent: (json: string) => void

/** Sends an event to the main process. */
export const report = (event: ContentScriptEvent) => orvoEvent(JSON.stringify(event))
