/*
 * Lists the runs of one saved task and keeps the list fresh while one of them is at work.
 * `runStatus` turns each run into an entry of one fixed table. The line of a run takes its word
 * and colours from that entry, and the polling compares entries by identity, so both agree on what
 * counts as running.
 */
import { useQuery } from '@tanstack/react-query'
import { useNavigate } from 'react-router'
import type { SavedTaskRunSummary } from '../../../../shared/tasks/tasks.ts'
import { cn } from '../../../foundation/kit/cn.ts'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Spinner } from '../../../foundation/kit/feedback/spinner.tsx'
import { procedureQuery } from '../../../foundation/link/index.ts'
import { taskPath } from '../../../shell/index.ts'
import { formatWhen } from './schedule-words.ts'

const BUSY_REFRESH_MS = 2000

/**
 * Spread into three entries below, which gives each its own object with its own word.
 */
const QUIET = { dot: 'bg-muted-foreground/50', muted: true }
/**
 * An outcome is used directly as a key, so a new outcome needs an entry here. The keys
 * `awaitsPerson`, `running` and `scheduled` are chosen by `runStatus` itself.
 */
const RUN_STATUSES = {
  awaitsPerson: { word: 'Needs you', dot: 'bg-warning', muted: false },
  completed: { word: 'Completed', dot: 'bg-success', muted: false },
  failed: { word: 'Failed', dot: 'bg-destructive', muted: false },
  running: { word: 'Running', dot: 'bg-primary', muted: false },
  interrupted: { word: 'Interrupted', ...QUIET },
  skipped: { word: 'Skipped', ...QUIET },
  scheduled: { word: 'Scheduled', ...QUIET },
}

/**
 * The order matters: waiting for a person wins over everything, then a known outcome, then the
 * start time. With no outcome, a null `startedAt` gives "Scheduled" and any number gives
 * "Running".
 */
function runStatus({ outcome, startedAt, awaitsPerson }: SavedTaskRunSummary) {
  if (awaitsPerson) return RUN_STATUSES.awaitsPerson
  return RUN_STATUSES[outcome ?? (startedAt === null ? 'scheduled' : 'running')]
}

/** The latest runs of a saved task, each leading to the task that it started. */
export function RunHistory({ savedTaskId }: { savedTaskId: string }) {
  const query = useQuery({
    ...procedureQuery('savedTasks.runs', { savedTaskId }),
    // A run that waits for a person has another entry, so it does not keep the polling going. Once
    // no run is running this gives false, and the interval stops.
    refetchInterval: ({ state }) =>
      state.data?.some(run => runStatus(run) === RUN_STATUSES.running) && BUSY_REFRESH_MS,
  })
  const { data: runs, error, refetch } = query
  // Tested before the data, so a failed refresh puts the banner in place of runs that were loaded
  // earlier.
  if (error)
    return <ErrorBanner title="Run history could not be loaded." detail={error.message} onRetry={refetch} />
  if (!runs)
    return (
      <Spinner aria-label="Loading run history" className="mx-3 my-1.75 size-3.5 text-muted-foreground" />
    )
  if (runs.length === 0) return <p className="px-3 py-1 text-muted-foreground text-ui">No runs yet.</p>
  return (
    <ul className="text-ui">
      {runs.map(run => (
        <li key={run.id}>
          <RunLine run={run} />
        </li>
      ))}
    </ul>
  )
}

const LINE = 'flex h-7 w-full items-center gap-2 rounded-sm px-3 text-left'

function RunLine({ run }: { run: SavedTaskRunSummary }) {
  const navigate = useNavigate()
  const { conversationId, scheduledFor, error } = run
  const { word, dot, muted } = runStatus(run)
  const content = (
    <>
      <span className={cn('size-1.5 shrink-0 rounded-full', dot)} />
      <span className={cn('w-20 shrink-0', muted && 'text-muted-foreground')}>{word}</span>
      <span className="min-w-24 shrink-0 text-muted-foreground tabular-nums">{formatWhen(scheduledFor)}</span>
      {error && (
        <span title={error} className="truncate text-muted-foreground">
          {error}
        </span>
      )}
    </>
  )
  // Without a conversation there is nothing to open, so the line is plain text and not a button.
  if (!conversationId) return <div className={LINE}>{content}</div>
  return (
    <button
      type="button"
      className={cn(LINE, 'transition-colors hover:bg-muted')}
      onClick={() => navigate(taskPath(conversationId))}
    >
      {content}
    </button>
  )
}
