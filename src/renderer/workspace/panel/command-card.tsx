/*
 * Shows one executed command as a collapsible card: the command and its outcome in the summary
 * line, its output and how it ended inside. The item supplies everything, and `stepOutcome`
 * reduces it to the one word that the wording and the mark both follow. The card is memoised, so
 * it redraws only when it gets a different item object.
 */
import { Terminal } from 'lucide-react'
import { memo } from 'react'
import { type StepOutcome, stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { CommandExecutionItem } from '../../../shared/daemon/thread-items.ts'
import { commandEnding } from '../../conversation/activity/item-result.ts'
import { OutcomeMark, outcomeWord } from '../../conversation/activity/outcome-mark.tsx'
import { COPY } from '../../foundation/copy/index.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { ResultDisclosure } from './result-disclosure.tsx'

/**
 * Used only when the command has no ending to report; an outcome missing here gets the general
 * sentence in the card.
 */
const WITHOUT_ENDING: Partial<Record<StepOutcome, string>> = {
  pending: 'Nothing has run yet.',
  running: 'Still running…',
}

/** What colours, moves or titles a terminal, also where the output ends in the middle of it. */
const TERMINAL_CODES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  /\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|\][^\x07\x1b\n]*(?:\x07|\x1b\\|$)|[ -/]*(?:[0-~]|$))/g

export const CommandCard = memo(function CommandCard({ item }: { item: CommandExecutionItem }) {
  const { command, stdoutTail, stderrTail, resultSummary } = item
  const outcome = stepOutcome(item)
  // Standard output comes first, then errors, not in the order they were printed. An empty part
  // adds no blank line. Codes are removed last: ESC[31mfail ESC[0m leaves just the word and its
  // space, and output made only of codes becomes empty, so no box is drawn.
  const output = [stdoutTail, stderrTail].filter(Boolean).join('\n').replace(TERMINAL_CODES, '')
  const summary = (
    <>
      <span className="font-medium">{outcome === 'completed' ? 'Ran' : outcomeWord(outcome)}</span>
      <code title={command} className="flex-1 truncate text-muted-foreground text-xs">
        {command}
      </code>
      <OutcomeMark outcome={outcome} />
    </>
  )
  return (
    <ResultDisclosure icon={Terminal} summary={summary}>
      {output && (
        <ScrollBox className="max-h-52 bg-muted px-3 py-2">
          <pre className="wrap-anywhere select-text whitespace-pre-wrap text-xs leading-5">{output}</pre>
        </ScrollBox>
      )}
      <p className="wrap-anywhere select-text whitespace-pre-line p-3 text-muted-foreground text-xs">
        {outcome === 'held'
          ? COPY.approvals.nothingRan
          : commandEnding(resultSummary) || (WITHOUT_ENDING[outcome] ?? 'Nothing was reported back.')}
      </p>
    </ResultDisclosure>
  )
})
