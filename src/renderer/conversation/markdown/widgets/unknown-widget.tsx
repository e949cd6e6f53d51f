/*
 * Stands in for a custom tag that the registry has no definition for, and names that tag to the
 * reader.
 */
import { TriangleAlert } from 'lucide-react'
import type { WidgetProps } from '../pipeline/tag-registry.ts'

export function UnknownWidget({ node }: WidgetProps) {
  return (
    <div className="flex items-center gap-2 rounded-md bg-muted px-3 py-2 text-muted-foreground text-ui">
      <TriangleAlert className="size-3.5" />
      <span>
        This build cannot display a <code>{node.tagName || 'unknown'}</code> card.
      </span>
    </div>
  )
}
