import type { LucideIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { SEGMENTED_TRACK, segmentClass } from './segment.tsx'

interface SegmentedLink {
  route: string
  label: string
  icon?: LucideIcon
}

interface SegmentedLinksProps {
  label: string
  links: readonly SegmentedLink[]
  current: SegmentedLink
}

/** The way between the pages of one screen. They are buttons, since under a link the web engine shows its address. */
export function SegmentedLinks({ label, links, current }: SegmentedLinksProps) {
  const navigate = useNavigate()
  return (
    <nav aria-label={label} className={SEGMENTED_TRACK}>
      {links.map(link => (
        <button
          key={link.route}
          type="button"
          aria-current={link === current ? 'page' : undefined}
          className={segmentClass(link === current)}
          onClick={() => link === current || navigate(link.route)}
        >
          {link.icon && <link.icon />}
          {link.label}
        </button>
      ))}
    </nav>
  )
}
