import { Terminal } from 'lucide-react'
import { memo } from 'react'
import { type CommandExecutionItem, type ItemStatus, isAllowed } from '../../../shared/daemon/thread-items.ts'
import { commandEnding } from '../../conversation/activity/item-result.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { ResultDisclosure } from './result-disclosure.tsx'
import { StatusMark } from './status-mark.tsx'

const VERBS: Record<ItemStatus, string> = {
  pending: 'Waiting',
  running: 'Running',
  failed: 'Failed',
  interrupted: 'Stopped',
  completed: 'Ran',
}

const verbFor = ({ status, decision }: CommandExecutionItem): string =>
  status === 'pending' || isAllowed(decision) ? VERBS[status] : 'Not run'

function outcomeOf({ decision, status, resultSummary }: CommandExecutionItem): string {
  if (decision === 'held') return COPY.approvals.nothingRan
  const ending = commandEnding(resultSummary)
  if (ending) return ending
  if (status === 'pending') return 'Nothing has run yet.'
  return status === 'running' ? 'Still running…' : 'Nothing was reported back.'
}

/** What colours, moves or titles a terminal, also where the output ends in the middle of it. */
const TERMINAL_CODES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  /\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|\][^\x07\x1b\n]*(?:\x07|\x1b\\|$)|[ -/]*(?:[0-~]|$))/g

export const CommandCard = memo(function CommandCard({ item }: { item: CommandExecutionItem }) {
  const { command, status, exitCode, stdoutTail, stderrTail } = item
  const output = [stdoutTail, stderrTail].filter(Boolean).join('\n').replace(TERMINAL_CODES, '')
  const summary = (
    <>
      <span className="font-medium">{verbFor(item)}</span>
      <code title={command} className="flex-1 truncate text-muted-foreground text-xs">
        {command}
      </code>
      <StatusMark status={status} exitCode={exitCode} />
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
        {outcomeOf(item)}
      </p>
    </ResultDisclosure>
  )
})
