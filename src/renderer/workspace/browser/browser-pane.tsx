/*
 * Lays out the browser controls for one thread and connects them to shared state. The live state
 * supplies the tabs and who has control; the toolbar, tab strip, address field and shortcuts send
 * their commands through the same `act` mutation. What fills the lower part depends on whether the
 * active tab has a page: a placeholder for the view, or an empty pane that invites an address.
 */
import { Globe, Hand } from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { ALSO_IN_FIELDS, useShortcut } from '../../foundation/shortcuts/index.ts'
import { AddressBar } from './address-bar.tsx'
import { friendlyBrowserError } from './browser-error.ts'
import { BrowserToolbar } from './browser-toolbar.tsx'
import { FindBar } from './find-bar.tsx'
import { PagePlaceholder } from './page-placeholder.tsx'
import { TabStrip } from './tab-strip.tsx'
import { useAddressField } from './use-address-field.ts'
import { useBrowserActions } from './use-browser-actions.ts'
import { useLiveBrowserState } from './use-browser-state.ts'
import { useFind } from './use-find.ts'

/** The controls around a task's own browser. The page itself is a view that the main process lays over the pane. */
export const BrowserPane = memo(function BrowserPane({ threadId }: { threadId: string }) {
  // The refetch goes on to the actions, which ties them to the same state that is drawn here.
  const { data: state, isLoading, refetch } = useLiveBrowserState(threadId)
  const actions = useBrowserActions(threadId, refetch)
  const { act } = actions
  // Undefined until the state has loaded, and when no tab is active. Everything below has to cope
  // with that.
  const tab = state?.tabs.find(({ active }) => active)
  // Before the state is known the agent counts as in control. There is no tab then either, so the
  // toolbar disables its control button.
  const control = state?.control ?? 'agent'
  // A tab that is loading counts even without a URL, so the placeholder is there from the start of
  // a first load. A new tab with neither shows the empty pane, and reload and find are off.
  const hasPage = Boolean(tab?.url || tab?.loading)
  const address = useAddressField(tab, act.mutate)
  // The aside has a tabIndex of -1: code can focus it, but the Tab key passes it by.
  const pane = useRef<HTMLElement>(null)
  // The pane takes the focus from the closing find bar, so that the chord opens it again.
  const find = useFind(threadId, () => pane.current?.focus())
  // React's focus and blur events bubble, so the aside hears of those of its children as well.
  // Moving between two controls inside it fires blur and then focus, which ends in true again.
  const [focusWithin, setFocusWithin] = useState(false)

  // Needs no page, unlike the two below: an address can be entered in an empty pane.
  useShortcut('cmd+l', address.focusAddress, ALSO_IN_FIELDS)
  useShortcut('cmd+r', () => act.mutate({ kind: 'reload' }), { enabled: hasPage })
  // Tied to the focus so that the chord opens this find bar only when the person is in the pane,
  // not elsewhere in the window.
  useShortcut('cmd+f', find.open, { ...ALSO_IN_FIELDS, enabled: hasPage && focusWithin })

  return (
    <aside
      ref={pane}
      tabIndex={-1}
      aria-label={COPY.browser.emptyTitle}
      onFocus={() => setFocusWithin(true)}
      onBlur={() => setFocusWithin(false)}
      className="flex min-h-0 flex-1 flex-col outline-none"
    >
      <BrowserToolbar tab={tab} hasPage={hasPage} control={control} actions={actions}>
        <AddressBar url={tab?.url ?? ''} field={address} />
      </BrowserToolbar>
      <div className="h-0.5 shrink-0 overflow-hidden">
        {tab?.loading && <div className="h-full w-1/4 bg-primary motion-safe:animate-progress" />}
      </div>
      {control === 'takeover' && (
        <p
          role="status"
          className="mx-2 my-1 flex items-center gap-2 rounded-md bg-warning/8 px-2.5 py-1.5 font-medium text-ui text-warning"
        >
          <Hand className="size-3.5" />
          {COPY.browser.waiting}
        </p>
      )}
      {find.isOpen && <FindBar {...find} />}
      {state && <TabStrip tabs={state.tabs} onAct={act.mutate} onNewTab={address.focusForNewTab} />}
      {actions.error && (
        <ErrorBanner
          title={friendlyBrowserError(actions.error)}
          className="mx-2 mb-2"
          action={
            <Button variant="ghost" size="xs" shape="pill" className="-ml-2" onClick={actions.dismissErrors}>
              Dismiss
            </Button>
          }
        />
      )}
      {tab?.refusedDownload && <ErrorBanner title={COPY.browser.refusedDownload} className="mx-2 mb-2" />}
      <div className="flex min-h-0 flex-1 border-t">
        {hasPage ? (
          <PagePlaceholder threadId={threadId} />
        ) : (
          <EmptyPane
            icon={isLoading || act.isPending ? Busy : Globe}
            title={COPY.browser.emptyTitle}
            detail={COPY.browser.emptyBody}
            action={
              <Button variant="outline" size="sm" shape="pill" onClick={address.focusAddress}>
                {COPY.browser.addressPlaceholder}
              </Button>
            }
          />
        )}
      </div>
    </aside>
  )
})

/**
 * Defined outside BrowserPane to remain the same component between renders. One created during a
 * render would be a new type each time, and React would mount the spinner anew and restart its
 * animation.
 */
const Busy = ({ className }: { className?: string }) => <Spinner className={`${className} text-primary`} />
