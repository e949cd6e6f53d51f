/*
 * Maps an artifact's format to a short label and a colour, and draws them as a badge. A format
 * without a colour falls back to the secondary variant with muted classes: "xlsx" gives a green
 * EXCEL, "html" a neutral PAGE.
 */
import type { ArtifactFormat } from '../../../shared/tasks/message-parts.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { badgeVariants } from '../../foundation/kit/feedback/badge.ts'

/** Colour tells the office formats apart at a glance; the rest are neutral. */
const ARTIFACT_BADGE: Record<
  ArtifactFormat,
  { label: string; variant?: 'blue' | 'orange' | 'green' | 'red' }
> = {
  docx: { label: 'WORD', variant: 'blue' },
  pptx: { label: 'SLIDES', variant: 'orange' },
  xlsx: { label: 'EXCEL', variant: 'green' },
  csv: { label: 'SHEET', variant: 'green' },
  pdf: { label: 'PDF', variant: 'red' },
  html: { label: 'PAGE' },
  image: { label: 'IMAGE' },
  markdown: { label: 'NOTE' },
  text: { label: 'TEXT' },
  json: { label: 'JSON' },
  code: { label: 'CODE' },
  mermaid: { label: 'DIAGRAM' },
}

export function ArtifactBadge({ format }: { format: ArtifactFormat }) {
  // The type promises an entry for each format, so the fallback serves only a value outside that
  // type, which would otherwise break the destructuring.
  const { label, variant } = ARTIFACT_BADGE[format] ?? { label: 'FILE' }
  return (
    <span
      data-slot="badge"
      className={cn(
        badgeVariants({ variant: variant ?? 'secondary' }),
        'rounded-sm px-1.5 font-mono text-2xs tracking-wide',
        !variant && 'bg-muted text-muted-foreground',
      )}
    >
      {label}
    </span>
  )
}
