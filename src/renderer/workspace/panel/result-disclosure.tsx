import { ChevronRight, type LucideIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'

interface ResultDisclosureProps {
  icon: LucideIcon
  summary: ReactNode
  children: ReactNode
}

/** One edit or run, closed at first. Its body is drawn only while it is open: a patch may have thousands of rows. */
export function ResultDisclosure({ icon: Icon, summary, children }: ResultDisclosureProps) {
  const [open, setOpen] = useState(false)
  return (
    <div className="border-b">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="group flex h-10 w-full items-center gap-2 pr-4 pl-3 text-left text-ui -outline-offset-3 transition-colors hover:bg-muted"
      >
        <ChevronRight className="size-3.5 text-muted-foreground transition-transform duration-200 group-aria-expanded:rotate-90" />
        <Icon className="size-3.5 text-muted-foreground" />
        {summary}
      </button>
      {open && children}
    </div>
  )
}
