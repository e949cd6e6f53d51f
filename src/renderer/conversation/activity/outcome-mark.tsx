/*
 * Keeps one table with the word, icon and colour of each step outcome, so that text and mark
 * agree. outcomeWord gives the bare word to rows and cards, and OutcomeMark draws the icon with
 * that word as its accessible name.
 */
import { Check, CircleAlert, CircleSlash, type LucideProps } from 'lucide-react'
import type { ComponentType } from 'react'
import type { StepOutcome } from '../../../shared/daemon/step-outcome.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'

/** What became of a step, in a word and a mark. */
const OUTCOMES: Record<StepOutcome, [word: string, Icon: ComponentType<LucideProps>, tone: string]> = {
  pending: ['Waiting', Spinner, 'text-primary'],
  running: ['Running', Spinner, 'text-primary'],
  completed: ['Completed', Check, 'text-success'],
  failed: ['Failed', CircleAlert, 'text-destructive'],
  interrupted: ['Stopped', CircleSlash, 'text-muted-foreground'],
  denied: ['Not run', CircleSlash, 'text-muted-foreground'],
  held: ['Not run', CircleSlash, 'text-muted-foreground'],
  undone: ['Undone', Check, 'text-success'],
}

/**
 * Denied and held share "Not run"; itemResult words a held step itself before it gets here.
 */
export const outcomeWord = (outcome: StepOutcome): string => OUTCOMES[outcome][0]

export function OutcomeMark({ outcome }: { outcome: StepOutcome }) {
  // Icon needs its capital letter: JSX would take a lower-case name for an HTML tag.
  const [word, Icon, tone] = OUTCOMES[outcome]
  return <Icon role="img" aria-label={word} className={cn('size-3.5', tone)} />
}
