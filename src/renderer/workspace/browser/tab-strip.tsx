/*
 * Draws the browser's tabs as a scrolling row of chips, with a button for a new tab at its end.
 * Nothing is switched or closed here: a click reports an action through `onAct`, and the row
 * changes once the caller passes other `tabs`. The only state kept is whether a favicon could not
 * be loaded.
 */
import { Plus, X } from 'lucide-react'
import { useId, useState } from 'react'
import type { BrowserTabState, PersonBrowserAction } from '../../../shared/browser.ts'
import { keepInView } from '../../foundation/keep-in-view.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import { moveSegmentFocus } from '../../foundation/kit/choices/segment.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { tabLabel } from './address.ts'

interface TabStripProps {
  tabs: BrowserTabState[]
  onAct: (action: PersonBrowserAction) => void
  onNewTab: () => void
}

export function TabStrip({ tabs, onAct, onNewTab }: TabStripProps) {
  const id = useId()
  // The tablist's `aria-owns` and the tab buttons must carry the same ids, so both get them from
  // here. The `useId` prefix keeps them apart from the ids of another strip.
  const elementId = (tab: BrowserTabState) => `${id}-${tab.id}`
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the tabs inside
    <div
      onKeyDown={moveSegmentFocus}
      className="flex shrink-0 scroll-px-10 items-center gap-1 overflow-x-auto px-2 pt-1 pb-1.5"
    >
      {/* A tablist may contain only tabs, and each has a close button beside it, so `aria-owns` names them. */}
      <div
        role="tablist"
        aria-label="Browser tabs"
        aria-owns={tabs.map(elementId).join(' ')}
        className="-mr-1"
      />
      {tabs.map(tab => (
        <TabChip key={tab.id} id={elementId(tab)} tab={tab} onAct={onAct} />
      ))}
      <IconButton label="New tab" onClick={onNewTab}>
        <Plus className="size-3.5" />
      </IconButton>
    </div>
  )
}

/**
 * Only the active tab is in the Tab order; the others have `tabIndex` -1 and depend on the strip's
 * key handler. The ref is set only while the tab is active, so React attaches it when a chip
 * becomes active and not on every render.
 */
function TabChip({ id, tab, onAct }: { id: string; tab: BrowserTabState; onAct: TabStripProps['onAct'] }) {
  const label = tabLabel(tab)
  return (
    <div
      ref={tab.active ? keepInView : undefined}
      className="flex h-7 max-w-44 shrink-0 items-center rounded-md pr-0.5 text-muted-foreground text-xs transition-colors hover:bg-muted has-aria-selected:bg-accent has-aria-selected:text-foreground"
    >
      <button
        type="button"
        role="tab"
        id={id}
        title={label}
        aria-selected={tab.active}
        tabIndex={tab.active ? 0 : -1}
        onClick={() => onAct({ kind: 'tabSwitch', tabId: tab.id })}
        className="flex h-full min-w-0 items-center gap-1.5 rounded-md pr-1 pl-2"
      >
        {tab.loading ? (
          <Spinner aria-label="Tab is loading" className="size-3.5" />
        ) : (
          <TabFavicon key={tab.faviconUrl} url={tab.faviconUrl} label={label} />
        )}
        <span className="truncate">{label}</span>
      </button>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label={`Close ${label}`}
        onClick={() => onAct({ kind: 'tabClose', tabId: tab.id })}
      >
        <X />
      </Button>
    </div>
  )
}

/**
 * Shows the first letter of the label when there is no address or its image failed. `failed` is
 * never set back, so the caller uses the address as `key`: a new favicon mounts afresh and gets
 * its own try.
 */
function TabFavicon({ url, label }: { url: string | null; label: string }) {
  const [failed, setFailed] = useState(false)
  if (url && !failed)
    return <img src={url} alt="" className="size-3.5 rounded-xs" onError={() => setFailed(true)} />
  // Destructuring takes a whole code point, where `label[0]` could cut an emoji in half. An empty
  // label gives undefined, hence the `?.` below.
  const [initial] = label
  return (
    <span
      aria-hidden
      className="grid size-3.5 shrink-0 place-items-center rounded-xs bg-accent font-medium text-[9px] text-foreground leading-none"
    >
      {initial?.toUpperCase()}
    </span>
  )
}
