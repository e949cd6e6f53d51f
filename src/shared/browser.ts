export type BrowserControl = 'agent' | 'human' | 'takeover'
export type BrowserActor = 'agent' | 'human'

export interface BrowserTabState {
  id: string
  title: string
  url: string
  active: boolean
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** A data address. */
  faviconUrl: string | null
  /** The page has begun a download, and none is kept. */
  refusedDownload: boolean
}
export interface BrowserState {
  taskId: string
  partition: string
  control: BrowserControl
  activeTabId: string | null
  tabs: BrowserTabState[]
}

export type BrowserTarget = { ref: string } | { selector: string }
export type KeyModifier = 'alt' | 'control' | 'meta' | 'shift'
export type WaitCondition =
  | { kind: 'duration'; ms: number }
  | { kind: 'text'; text: string }
  | { kind: 'element'; target: BrowserTarget; state?: 'attached' | 'visible' }

/** What the person may do in a task's browser through the interface. */
export type PersonBrowserAction =
  | { kind: 'open'; url: string; newTab?: boolean }
  | { kind: 'back' }
  | { kind: 'forward' }
  | { kind: 'reload' }
  | { kind: 'read'; maxChars?: number }
  | { kind: 'snapshot'; maxElements?: number }
  | { kind: 'click'; target: BrowserTarget }
  | { kind: 'fill'; target: BrowserTarget; value: string }
  | { kind: 'type'; target: BrowserTarget; value: string }
  | { kind: 'press'; key: string; modifiers?: KeyModifier[]; target?: BrowserTarget }
  | { kind: 'screenshot' }
  | { kind: 'tabList' }
  | { kind: 'tabSwitch'; tabId: string }
  | { kind: 'tabClose'; tabId?: string }

/** The agent can also wait for a condition. */
export type BrowserAction =
  PersonBrowserAction | { kind: 'wait'; condition: WaitCondition; timeoutMs?: number }

export interface SnapshotElement {
  /** Valid only for the tab and the page revision that produced it. */
  ref: string
  tag: string
  role: string | null
  name: string
  text: string
  disabled: boolean
}

export type BrowserActionResult =
  | BrowserState
  | { kind: 'read'; tabId: string; url: string; title: string; text: string; truncated: boolean }
  | {
      kind: 'snapshot'
      tabId: string
      url: string
      title: string
      revision: number
      /** The page has more elements than were asked for. */
      truncated?: true
      elements: SnapshotElement[]
    }
  | {
      kind: 'action'
      action: 'click' | 'fill' | 'type' | 'press' | 'wait'
      ok: true
      /** What the page wanted to open in a new tab, as for a link to one. Only the person's clicks may. */
      blockedPopUp?: string
    }
  | {
      kind: 'screenshot'
      tabId: string
      url: string
      mimeType: 'image/png'
      base64: string
      width: number
      height: number
    }

export interface BrowserFindResult {
  matches: number
  activeMatchOrdinal: number
}
