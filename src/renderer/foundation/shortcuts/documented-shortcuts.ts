import type { COPY } from '../copy/index.ts'

interface DocumentedShortcut {
  /** Names its description in the text table. */
  id: keyof typeof COPY.shortcuts
  keys: string
  altKeys?: string
}

const GLOBAL_SHORTCUTS: readonly DocumentedShortcut[] = [
  { id: 'newTask', keys: 'cmd+n' },
  { id: 'searchConversations', keys: 'cmd+k' },
  { id: 'toggleSidebar', keys: 'cmd+b' },
  { id: 'goBack', keys: 'cmd+arrowleft', altKeys: 'cmd+[' },
  { id: 'goForward', keys: 'cmd+arrowright', altKeys: 'cmd+]' },
  { id: 'toggleSecondaryPane', keys: 'cmd+j' },
  { id: 'showShortcuts', keys: 'cmd+/' },
]

/** These work only in the composer or in the task's browser. */
const CONTEXTUAL_SHORTCUTS: readonly DocumentedShortcut[] = [
  { id: 'toggleVoiceInput', keys: 'ctrl+space' },
  { id: 'cancelRecording', keys: 'escape' },
  { id: 'focusAddress', keys: 'cmd+l' },
  { id: 'reloadPage', keys: 'cmd+r' },
]

export const ALL_SHORTCUTS = [...GLOBAL_SHORTCUTS, ...CONTEXTUAL_SHORTCUTS]
