import { Library, Plug, Settings } from 'lucide-react'
import { useLocation, useNavigate } from 'react-router'

const RAIL_DESTINATIONS = [
  { label: 'Library', Icon: Library, path: '/files', covers: /^\/files/ },
  { label: 'Connections', Icon: Plug, path: '/customize/connections', covers: /^\/customize\/connections/ },
  // Of the tabs on this screen only the connections have a row of their own.
  { label: 'Settings', Icon: Settings, path: '/customize/settings', covers: /^\/customize\/(?!connections)/ },
]

/** The screens that the sidebar's footer and the icon rail lead to. */
export function useDestinations() {
  const { pathname } = useLocation()
  const navigate = useNavigate()
  return RAIL_DESTINATIONS.map(({ label, Icon, path, covers }) => ({
    label,
    Icon,
    active: covers.test(pathname),
    go: () => navigate(path),
  }))
}

export type Destination = ReturnType<typeof useDestinations>[number]
