/*
 * Loads a preview of the stored data and lists it by class. Classes that hold something get a line
 * with their size, the empty ones are gathered in one sentence, and the two folders follow in
 * shortened form, with their full paths in the tooltip.
 */
import { useQuery } from '@tanstack/react-query'
import { COPY } from '../../../foundation/copy/index.ts'
import { formatBytes } from '../../../foundation/format/index.ts'
import { procedureQuery } from '../../../foundation/link/index.ts'

const TEXT = COPY.customize.sections.settings.data.purge

/** What is stored on this machine, how much of it, and where. */
export function PurgeInventory() {
  const { data: preview } = useQuery(procedureQuery('data.purgePreview'))
  if (!preview) return <p>{TEXT.checking}</p>

  const { classes, workspacePath, worktreesPath } = preview
  const sized = classes.filter(({ bytes }) => bytes > 0)
  // The names run on in a list joined by commas, so the first letter becomes small: 'Logs' would
  // read 'logs'. The rest of the name stays as it is.
  const emptyNames = classes
    .filter(({ bytes }) => bytes === 0)
    .map(({ id }) => TEXT.classes[id].replace(/^./, first => first.toLowerCase()))
  return (
    <>
      <dl className="mb-1 divide-y rounded-md bg-muted px-3">
        {sized.map(({ id, bytes }) => (
          <div key={id} className="flex justify-between gap-4 py-2">
            <dt className="text-foreground">{TEXT.classes[id]}</dt>
            <dd className="shrink-0 tabular-nums">{formatBytes(bytes)}</dd>
          </div>
        ))}
      </dl>
      {emptyNames.length > 0 && <p>{TEXT.emptyClasses(emptyNames.join(', '))}</p>}
      <p className="wrap-anywhere select-text" title={`${workspacePath}\n${worktreesPath}`}>
        {TEXT.paths(shortenPath(workspacePath), shortenPath(worktreesPath))}
      </p>
    </>
  )
}

/**
 * Keeps the last two pieces: '/a/b/c/d' becomes '…/c/d', while '/a/b' has only two and is returned
 * untouched. It splits at forward slashes only, so a path written with backslashes counts as one
 * piece and stays whole.
 */
function shortenPath(path: string): string {
  const pieces = path.split('/').filter(Boolean)
  return pieces.length <= 2 ? path : `…/${pieces.slice(-2).join('/')}`
}
