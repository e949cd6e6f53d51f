import type { ReactNode } from 'react'

interface SettingsRowProps {
  title: string
  description?: string
  control?: ReactNode
  /** Spans the row below the rest: a sentence, a banner, a wide field. */
  note?: ReactNode
}

/** One row of a `Card`: what it is about on the left, and its control on the right. */
export function SettingsRow({ title, description, control, note }: SettingsRowProps) {
  return (
    <div className="py-4">
      <div className="flex items-center justify-between gap-6">
        <div className="min-w-0 max-w-lg">
          <p className="truncate font-medium">{title}</p>
          {description && <p className="mt-0.5 text-muted-foreground text-ui/4.5">{description}</p>}
        </div>
        {control && <div className="flex shrink-0">{control}</div>}
      </div>
      {note && <div className="text-muted-foreground text-ui/4.5 *:mt-3 not-has-[*]:mt-0.5">{note}</div>}
    </div>
  )
}
