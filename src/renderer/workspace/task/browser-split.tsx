/*
 * Sets the chat and an optional panel side by side, with a separator to drag between them, and
 * remembers the sizes. The layout hook reads and writes them through the small storage adapter,
 * and its two results go to the group: the layout to begin with and the callback that saves. The
 * panel's presence decides both which ids the hook is told and which children are drawn, so these
 * two must agree.
 */
import type { ReactNode } from 'react'
import { Group, type LayoutStorage, Panel, Separator, useDefaultLayout } from 'react-resizable-panels'
import { readString, STORAGE_KEYS, writeString } from '../../foundation/storage/index.ts'

const GROUP_ID = 'conversation-browser'
const CHAT_ID = 'conversation-chat'
const PANEL_ID = 'conversation-context-panel'
const BOTH = [CHAT_ID, PANEL_ID]
const CHAT_ALONE = [CHAT_ID]
const CLIPPED = { overflow: 'hidden' }

/**
 * An empty string becomes null, the answer that `getItem` gives for an entry that is not there.
 */
const storage: LayoutStorage = { getItem: key => readString(key, '') || null, setItem: writeString }

interface BrowserSplitProps {
  chat: ReactNode
  /** Without one the chat stands alone. It keeps its place in the tree, and so its scroll position and focus. */
  panel: ReactNode
  separatorLabel: string
}

export function BrowserSplit({ chat, panel, separatorLabel }: BrowserSplitProps) {
  // The storage id is the same for every task, so a width dragged in one holds in the others.
  // Layout changes that do not come from the person, as when the panel comes or goes, are not
  // saved.
  const { defaultLayout, onLayoutChanged } = useDefaultLayout({
    id: STORAGE_KEYS.threadContextPaneSizes,
    panelIds: panel ? BOTH : CHAT_ALONE,
    onlySaveAfterUserInteractions: true,
    storage,
  })
  return (
    <Group
      id={GROUP_ID}
      defaultLayout={defaultLayout}
      onLayoutChanged={onLayoutChanged}
      className="min-h-0 flex-1"
    >
      <Panel id={CHAT_ID} defaultSize={700} minSize={360} className="flex" style={CLIPPED}>
        {chat}
      </Panel>
      {panel && (
        <>
          <Separator
            aria-label={separatorLabel}
            className="mb-2 flex w-2 items-center justify-center rounded-full -outline-offset-3 transition-colors hover:bg-muted"
          >
            <span className="h-6 w-1 rounded-full bg-border" />
          </Separator>
          <Panel
            id={PANEL_ID}
            defaultSize={460}
            minSize={320}
            className="flex p-px pr-2 pb-2"
            style={CLIPPED}
          >
            {panel}
          </Panel>
        </>
      )}
    </Group>
  )
}
