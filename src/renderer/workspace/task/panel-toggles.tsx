/*
 * Two header buttons that work on the shared panel layout, one for its browser tab and one for the
 * panel as a whole. They hold no state: label, highlight and disabled state all follow from the
 * layout passed in, and a disabled button's tooltip says why.
 */
import { Globe, PanelRight } from 'lucide-react'
import { COPY } from '../../foundation/copy/index.ts'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { chordHint } from '../../foundation/shortcuts/index.ts'
import { type PanelLayout, TOGGLE_PANEL_CHORD } from './use-panel-layout.ts'

const HIGHLIGHTED = 'bg-accent text-foreground hover:bg-accent'
const { panelNarrowHint, panelEmptyHint } = COPY.conversation

/**
 * Depends on `fits` and not on `canToggle`, since the browser can be opened in a task without
 * output.
 */
export function BrowserToggle({ fits, browserVisible, toggleBrowser }: PanelLayout) {
  const verb = browserVisible ? 'Hide' : 'Show'
  return (
    <IconButton
      label={`${verb} browser`}
      tooltip={fits ? `${verb} the browser` : panelNarrowHint}
      disabled={!fits}
      className={cn(browserVisible && HIGHLIGHTED)}
      onClick={toggleBrowser}
    >
      <Globe />
    </IconButton>
  )
}

export function PanelToggle({ fits, canToggle, mode, toggle }: PanelLayout) {
  const label = mode === 'split' ? 'Hide panel' : 'Show panel'
  // Width comes first: in a narrow window the hint is about width, even if the panel is empty as
  // well.
  const whyNot = fits ? panelEmptyHint : panelNarrowHint
  // The mode can be "split" with nothing to show, so the highlight also asks for `canToggle`.
  return (
    <IconButton
      label={label}
      tooltip={canToggle ? label : whyNot}
      keys={chordHint(TOGGLE_PANEL_CHORD)}
      disabled={!canToggle}
      className={cn(mode === 'split' && canToggle && HIGHLIGHTED)}
      onClick={toggle}
    >
      <PanelRight />
    </IconButton>
  )
}
