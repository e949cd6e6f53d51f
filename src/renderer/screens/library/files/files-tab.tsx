/*
 * Loads the list of files and shows it in cards by day, a growing part at a time. The query
 * decides between error, loading, empty and list; the incremental list then picks the shown
 * entries, and those are grouped against a clock that ticks.
 */
import { useQuery } from '@tanstack/react-query'
import { FileText } from 'lucide-react'
import { BRAND } from '../../../../shared/brand.ts'
import { MAX_LIBRARY_FILES } from '../../../../shared/files.ts'
import { useRelativeTimeTick } from '../../../foundation/format/index.ts'
import { EmptyPane } from '../../../foundation/kit/feedback/empty-pane.tsx'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Skeleton } from '../../../foundation/kit/feedback/skeleton.tsx'
import { Card } from '../../../foundation/kit/sections/card.tsx'
import { useIncrementalList } from '../../../foundation/kit/sections/use-incremental-list.ts'
import { procedureQuery } from '../../../foundation/link/index.ts'
import { PlaceholderRows } from '../placeholder-rows.tsx'
import { groupByDay } from './day-groups.ts'
import { FileRow } from './file-row.tsx'

export function FilesTab() {
  const now = useRelativeTimeTick()
  const { data: files, error, refetch } = useQuery(procedureQuery('artifacts.list', {}))
  // Called before the early returns, because hooks must run in the same order on every render;
  // until the files arrive it gets an empty list.
  const { shown, moreRef } = useIncrementalList(files ?? [])

  // Tested before the data, so a failed refetch shows the banner even when an earlier list is
  // still cached.
  if (error)
    return <ErrorBanner title="Your files could not be loaded." detail={error.message} onRetry={refetch} />
  if (!files) {
    return (
      <div>
        <Skeleton className="mt-1 mb-2.5 h-2.5 w-10" />
        <PlaceholderRows label="Loading files" count={3} />
      </div>
    )
  }
  if (files.length === 0) {
    const detail = `Files ${BRAND.name} makes will collect here.`
    return <EmptyPane icon={FileText} title="Nothing here yet" detail={detail} className="min-h-72" />
  }

  // The label can serve as key because the files come in order of time, so a day forms one group.
  // Grouping keeps the entry objects themselves, so the comparison with the last shown one finds
  // exactly the row that gets `moreRef`.
  return (
    <>
      {groupByDay(shown, now).map(({ label, entries }) => (
        <div key={label}>
          <h2 className="mb-2 font-medium text-muted-foreground text-xs">{label}</h2>
          <Card className="px-0">
            {entries.map(entry => (
              <FileRow
                key={entry.id}
                ref={entry === shown.at(-1) ? moreRef : undefined}
                entry={entry}
                now={now}
              />
            ))}
          </Card>
        </div>
      ))}
      {shown.length === MAX_LIBRARY_FILES && (
        <p className="text-center text-muted-foreground text-xs">Older files are in their tasks.</p>
      )}
    </>
  )
}
