import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { COPY } from '../../foundation/copy/index.ts'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import { ALSO_IN_FIELDS, useShortcut } from '../../foundation/shortcuts/index.ts'
import { storageKeyFor, usePersistedState } from '../../foundation/storage/index.ts'
import { useMediaQuery } from '../../foundation/use-media-query.ts'
import { useLiveBrowserState } from '../browser/use-browser-state.ts'
import type { PanelTab } from '../panel/task-output.ts'

export type PaneMode = 'split' | 'primary'

export const TOGGLE_PANEL_CHORD = 'cmd+j'

/** On a screen that is hardly wider itself, as enlarged ones are, the window cannot be widened: a dock takes its part too. */
const SPLIT_MIN_WINDOW_QUERY = '(min-width: 1080px), (max-device-width: 1199px)'

const useSplitFits = (): boolean => useMediaQuery(SPLIT_MIN_WINDOW_QUERY)

/** Whether the task panel stands beside the chat, which each task remembers, and on which tab. */
export function usePanelLayout(conversationId: string, threadId: string | undefined, hasOutput: boolean) {
  const [storedMode, setMode] = usePersistedState<PaneMode>(
    storageKeyFor.conversationPaneMode(conversationId),
    'split',
  )
  const [tab, setTab] = useState<PanelTab>('artifacts')
  const fits = useSplitFits()
  const mode: PaneMode = fits && storedMode !== 'primary' ? 'split' : 'primary'
  const canToggle = fits && (hasOutput || tab === 'browser')
  const browserVisible = mode === 'split' && tab === 'browser'

  function open(onTab: PanelTab): void {
    setTab(onTab)
    setMode('split')
    // Otherwise a click on a file, or the agent's wait for a sign-in, would show nothing at all.
    if (!fits) toast(COPY.conversation.panelNarrowHint, { id: 'panel-narrow' })
  }

  function toggle(): void {
    if (canToggle) setMode(mode === 'split' ? 'primary' : 'split')
  }
  useShortcut(TOGGLE_PANEL_CHORD, toggle, ALSO_IN_FIELDS)

  const { data: browser, isFetchedAfterMount } = useLiveBrowserState(threadId)
  const openBrowser = useEffectEvent(() => open('browser'))

  // A task that has a browser opens on it, once: a panel that the person then closes stays closed. A browser that the
  // agent starts later takes nothing from their view.
  const hasBrowser = isFetchedAfterMount ? Boolean(browser) : undefined
  const browserOpenedFor = useRef<string>(undefined)
  useEffect(() => {
    if (hasBrowser === undefined || browserOpenedFor.current === threadId) return
    if (hasBrowser && !fits) return
    browserOpenedFor.current = threadId
    if (hasBrowser) openBrowser()
  }, [hasBrowser, fits, threadId])

  // Only the pane says that the agent waits, as for a sign-in, and only there can the person answer.
  const waitingThread = browser?.control === 'takeover' ? threadId : undefined
  useEffect(() => {
    if (waitingThread) openBrowser()
  }, [waitingThread])

  const toggleBrowser = () => (browserVisible ? setMode('primary') : open('browser'))
  return { mode, tab, fits, canToggle, browserVisible, setTab, open, toggle, toggleBrowser }
}

export type PanelLayout = ReturnType<typeof usePanelLayout>
