import { CircleAlert } from 'lucide-react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import type { TurnEnding } from './turn-ending.ts'
import { TurnFrame } from './turn-frame.tsx'

export interface FooterActions {
  /** For a request that was stopped as for one that failed: it goes on where it was. */
  onContinue?: () => void
  onOpenSettings?: () => void
}

type TurnFooterProps = Pick<TurnEnding, 'paused' | 'endedNote' | 'error'> & FooterActions

/** How a turn ended that did not complete, and the way on. */
export function TurnFooter({ paused, endedNote, error, onContinue, onOpenSettings }: TurnFooterProps) {
  if (!paused && !endedNote && !error) return null
  return (
    <TurnFrame className="flex flex-col gap-2 text-muted-foreground text-ui">
      {endedNote && <p>{endedNote}</p>}
      {paused && (
        <div className="flex items-center gap-3">
          <span className="italic">Paused</span>
          <Action label="Continue" onPress={onContinue} />
        </div>
      )}
      {error && (
        <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-2">
          <p className="flex min-w-0 gap-2 text-destructive">
            <CircleAlert className="mt-0.75 size-3.5" />
            <span className="wrap-anywhere select-text">{error.message}</span>
          </p>
          {error.action === 'open-settings' && <Action label="Open Settings" onPress={onOpenSettings} />}
          {/* Also for who comes back from Settings. */}
          {error.action !== 'none' && <Action label="Try again" onPress={onContinue} />}
        </div>
      )}
    </TurnFrame>
  )
}

function Action({ label, onPress }: { label: string; onPress?: () => void }) {
  if (!onPress) return null
  return (
    <Button variant="outline" size="sm" shape="pill" className="px-3 text-ui" onClick={() => onPress()}>
      {label}
    </Button>
  )
}
