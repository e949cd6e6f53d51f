/*
 * Draws the row of buttons around the address bar, which comes in as children. Clicks go to the
 * mutations in `actions`, and their pending states decide what is disabled meanwhile. The last
 * button changes with whoever is in control, by way of a lookup table.
 */
import { ArrowLeft, ArrowRight, ExternalLink, RotateCw, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { BrowserControl, BrowserTabState } from '../../../shared/browser.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import type { BrowserActions } from './use-browser-actions.ts'

/**
 * For each state of control, the button's text and look and the name of the action that it calls.
 * Under "agent" a click runs actions.release; under "human" and "takeover" it runs actions.grant.
 * The const assertion keeps `call` a literal type, without which it could not index the actions.
 */
const CONTROL_BUTTONS = {
  agent: { text: COPY.browser.takeOver, variant: 'outline', call: 'release' },
  human: { text: COPY.browser.drive, variant: 'outline', call: 'grant' },
  takeover: { text: COPY.browser.handBack, variant: 'default', call: 'grant' },
} as const

interface BrowserToolbarProps {
  /**
   * Undefined when there is no active tab, which disables back and forward.
   */
  tab: BrowserTabState | undefined
  /**
   * Decides whether reload and opening externally are possible. A tab can exist without a page, so
   * `tab` does not answer this.
   */
  hasPage: boolean
  control: BrowserControl
  /**
   * Passed whole, since the control button picks its action by name.
   */
  actions: BrowserActions
  /** The address bar. */
  children: ReactNode
}

export function BrowserToolbar({ tab, hasPage, control, actions, children }: BrowserToolbarProps) {
  // Back, forward and reload share `act`, so back and forward wait while any command sent through
  // it is pending. Stop is a mutation of its own and stays usable during such a command.
  const { act, stop, openExternal } = actions
  // The table has an entry for each control state; a new state needs one too, or this
  // destructuring fails.
  const { text, variant, call } = CONTROL_BUTTONS[control]
  return (
    <div className="@container px-2 pb-1.5">
      <div className="flex flex-wrap items-center gap-y-1.5">
        <IconButton
          label="Go back"
          disabled={!tab?.canGoBack || act.isPending}
          onClick={() => act.mutate({ kind: 'back' })}
        >
          <ArrowLeft />
        </IconButton>
        <IconButton
          label="Go forward"
          disabled={!tab?.canGoForward || act.isPending}
          onClick={() => act.mutate({ kind: 'forward' })}
        >
          <ArrowRight />
        </IconButton>
        {tab?.loading ? (
          <IconButton label="Stop loading" onClick={() => stop.mutate()}>
            <X />
          </IconButton>
        ) : (
          <IconButton label="Reload page" disabled={!hasPage} onClick={() => act.mutate({ kind: 'reload' })}>
            <RotateCw />
          </IconButton>
        )}
        {/* A narrow panel has no room for an address between the buttons, so there it gets a line of its own. */}
        <div className="order-last flex w-full min-w-0 @md:order-none @md:mx-1 @md:w-auto @md:flex-1">
          {children}
        </div>
        <IconButton
          label={COPY.browser.openExternal}
          disabled={!hasPage || openExternal.isPending}
          className="ml-auto"
          onClick={() => openExternal.mutate()}
        >
          <ExternalLink />
        </IconButton>
        <Button
          variant={variant}
          size="sm"
          shape="pill"
          // The focus stays during a call. Without a page there is nothing to take over, and the button has to look so.
          focusableWhenDisabled={tab !== undefined}
          disabled={actions[call].isPending || (control === 'agent' && !tab)}
          className="ml-1 text-ui"
          onClick={() => actions[call].mutate()}
        >
          {text}
        </Button>
      </div>
    </div>
  )
}
