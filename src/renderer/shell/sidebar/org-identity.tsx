/*
 * Shows the mark and the product's name, with a short label of the workspace folder below when a
 * path is given. The full path is kept in the tooltip and the accessible name.
 */
import { BRAND } from '../../../shared/brand.ts'
import { workspaceLabel } from '../../foundation/format/index.ts'
import { OrvoMark } from '../chrome/orvo-mark.tsx'

/** The product's name, and under it the folder that the open task works in. */
export function OrgIdentity({ workspacePath }: { workspacePath?: string }) {
  // As an image with a label, the block is announced as one thing and not piece by piece.
  return (
    <div
      role="img"
      aria-label={workspacePath ? `${BRAND.name} — ${workspacePath}` : BRAND.name}
      title={workspacePath}
      className="flex h-11 items-center gap-1 px-1"
    >
      <OrvoMark className="size-6 shrink-0" />
      <div className="min-w-0">
        <p className="truncate font-semibold leading-4.5">{BRAND.name}</p>
        {workspacePath && (
          <p className="truncate text-2xs text-muted-foreground leading-3.5">
            {workspaceLabel(workspacePath)}
          </p>
        )}
      </div>
    </div>
  )
}
