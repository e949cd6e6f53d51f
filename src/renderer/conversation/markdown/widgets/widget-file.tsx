/*
 * Draws a file tag as a card with its title, kind, action and line counts. The attributes are
 * validated first by readFileAttributes, and the host supplies the function that opens the file.
 * Badge, counts and both ways to open appear only if there is something behind them.
 */
import { FileText } from 'lucide-react'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { CardButton } from '../../../foundation/kit/buttons/card-button.tsx'
import { badgeVariants } from '../../../foundation/kit/feedback/badge.ts'
import type { WidgetProps } from '../pipeline/tag-registry.ts'
import { attributesOf } from '../pipeline/tree.ts'
import { readFileAttributes } from './file-attributes.ts'
import { kindLabelFor } from './file-kind.ts'
import { useWidgetHost } from './widget-host.ts'

/**
 * The keys are the actions that readFileAttributes accepts; a new action needs an entry here as
 * well.
 */
const ACTION_BADGE = {
  created: { label: 'New', variant: 'green' },
  updated: { label: 'Updated', variant: 'blue' },
  deleted: { label: 'Deleted', variant: 'red' },
} as const

export function WidgetFile({ node }: WidgetProps) {
  const { onOpenFile } = useWidgetHost()
  const file = readFileAttributes(attributesOf(node))
  // A single malformed attribute hides the whole card, since the reader of attributes returns all
  // facts or none.
  if (!file) return null
  const { path, title, action, lines } = file
  const badge = action && ACTION_BADGE[action]
  // Undefined for a deleted file or without a host function, which removes both the card-wide
  // button and the "Open" button below. A file with no action given can still be opened.
  const open = onOpenFile && action !== 'deleted' ? () => onOpenFile(path) : undefined

  return (
    <div className="relative flex select-none items-center gap-3 rounded-lg bg-card px-3 py-2.5 text-foreground shadow-sm">
      {open && <CardButton label={`Open ${title} in preview`} onClick={open} />}
      <FileText className="size-5 text-muted-foreground" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium leading-5">{title}</div>
        <div className="flex items-center gap-2 text-muted-foreground text-xs leading-5">
          <span className="truncate">{kindLabelFor(path)}</span>
          {badge && (
            <span data-slot="badge" className={badgeVariants({ variant: badge.variant })}>
              {badge.label}
            </span>
          )}
          {lines && (
            <span className="shrink-0 font-mono tabular-nums">
              <span className="sr-only">Lines changed </span>
              <span className="text-success">+{lines.added}</span> /{' '}
              <span className="text-destructive">-{lines.removed}</span>
            </span>
          )}
        </div>
      </div>
      {open && (
        <Button variant="outline" size="sm" className="relative" onClick={open}>
          Open
        </Button>
      )}
    </div>
  )
}
