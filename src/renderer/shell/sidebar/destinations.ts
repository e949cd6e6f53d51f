import { Library, Plug, Settings } from 'lucide-react'
import { useLocation, useNavigate } from 'react-router'

const RAIL_DESTINATIONS = [
  { label: 'Library', Icon: Library, path: '/files' },
  { label: 'Connections', Icon: Plug, path: '/customize/connections' },
  { label: 'Settings', Icon: Settings, path: '/customize/settings' },
]

/** The screens that the sidebar's footer and the icon rail lead to. */
export function useDestinations() {
  const { pathname } = useLocation()
  const navigate = useNavigate()
  return RAIL_DESTINATIONS.map(({ label, Icon, path }) => ({
    label,
    Icon,
    active: pathname.startsWith(path),
    go: () => navigate(path),
  }))
}

export type Destination = ReturnType<typeof useDestinations>[number]
