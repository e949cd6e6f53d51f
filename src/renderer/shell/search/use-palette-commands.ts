/*
 * Lists the commands that the palette offers besides tasks: a new task, two screens and three
 * color schemes. The list is built anew at each call around the current settings and handlers; the
 * palette then filters it by label. The labels also serve as ids there, so no two may be the same.
 */
import { Library, type LucideIcon, Monitor, Moon, Plus, Settings, Sun } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Appearance } from '../../../shared/settings/settings.ts'
import { useAppSettings } from '../../foundation/settings/index.ts'
import { chordHint } from '../../foundation/shortcuts/index.ts'
import { useStartFreshTask } from '../routing/navigation.ts'

interface PaletteCommand {
  label: string
  icon: LucideIcon
  keys?: string
  run: () => void
}

export function usePaletteCommands(): PaletteCommand[] {
  const navigate = useNavigate()
  const startFreshTask = useStartFreshTask()
  const { settings, update } = useAppSettings()

  // The other appearance settings go along unchanged with the new scheme. The catch keeps a failed
  // update from becoming an unhandled rejection.
  const chooseScheme = (scheme: Appearance['scheme']) => () => {
    update({ appearance: { ...settings.appearance, scheme } }).catch(() => {
      // The settings mirror has put the last theme back and keeps the error.
    })
  }

  return [
    { label: 'New task', icon: Plus, keys: chordHint('cmd+n'), run: startFreshTask },
    { label: 'Go to Library', icon: Library, run: () => navigate('/files') },
    { label: 'Go to Settings', icon: Settings, run: () => navigate('/customize/settings') },
    { label: 'Theme: Light', icon: Sun, run: chooseScheme('light') },
    { label: 'Theme: Dark', icon: Moon, run: chooseScheme('dark') },
    { label: 'Theme: System', icon: Monitor, run: chooseScheme('system') },
  ]
}
