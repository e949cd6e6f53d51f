import type { LucideIcon } from 'lucide-react'
import { Link } from 'react-router'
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

/** The way between the pages of one screen. */
export function SegmentedLinks({ label, links, current }: SegmentedLinksProps) {
  return (
    <nav aria-label={label} className={SEGMENTED_TRACK}>
      {links.map(link => (
        <Link
          key={link.route}
          to={link.route}
          draggable={false}
          aria-current={link === current ? 'page' : undefined}
          className={segmentClass(link === current)}
        >
          {link.icon && <link.icon />}
          {link.label}
        </Link>
      ))}
    </nav>
  )
}
