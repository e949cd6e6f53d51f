/*
 * Holds the frame around the routed screen and the open state of the two overlays, the search
 * palette and the shortcut sheet. Shortcuts, sidebar buttons and the dialogs themselves all change
 * that one state, and any navigation closes both. The same `startFreshTask` and `openPalette`
 * serve the keyboard and the sidebar.
 */
import { useCallback, useState } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'
import { useUpdateReadyToast } from '../foundation/settings/index.ts'
import { ALSO_IN_FIELDS, ShortcutSheet, useShortcut } from '../foundation/shortcuts/index.ts'
import { AppShell } from './chrome/app-shell.tsx'
import { useCloseOnNavigation, useStartFreshTask } from './routing/navigation.ts'
import { TaskSearchDialog } from './search/task-search-dialog.tsx'
import { AppSidebar } from './sidebar/app-sidebar.tsx'
import { TaskDialogs } from './task-menu/task-dialogs.tsx'

/** What surrounds every screen after the first run, and what the keyboard reaches from all of them. */
export function ShellLayout() {
  const [paletteOpen, setPaletteOpen] = useState(false)
  const [shortcutsOpen, setShortcutsOpen] = useState(false)
  const navigate = useNavigate()
  const startFreshTask = useStartFreshTask()
  // Must stay the same function between renders: the sidebar is memoized, and a new one would draw
  // it again each time the palette opens or closes.
  const openPalette = useCallback(() => setPaletteOpen(true), [])
  const toggleShortcuts = () => setShortcutsOpen(!shortcutsOpen)

  // This also runs once on mounting, when both are closed anyway.
  useCloseOnNavigation(() => {
    setPaletteOpen(false)
    setShortcutsOpen(false)
  })
  useShortcut('cmd+k', openPalette, ALSO_IN_FIELDS)
  useShortcut('cmd+n', startFreshTask, ALSO_IN_FIELDS)
  useShortcut('cmd+/', toggleShortcuts, ALSO_IN_FIELDS)
  // Many keyboards have "/" on Shift and 7. Beside Command, a Mac may name the key as if Shift were not held.
  useShortcut('cmd+shift+/', toggleShortcuts, ALSO_IN_FIELDS)
  useShortcut('cmd+shift+7', toggleShortcuts, ALSO_IN_FIELDS)
  // Back and forward go without `ALSO_IN_FIELDS`, since Command with an arrow moves the caret in a
  // text field on a Mac.
  useShortcut('cmd+arrowleft', () => navigate(-1))
  useShortcut('cmd+[', () => navigate(-1))
  useShortcut('cmd+arrowright', () => navigate(1))
  useShortcut('cmd+]', () => navigate(1))
  useUpdateReadyToast(useLocation().pathname.startsWith('/customize'))

  return (
    <TaskDialogs>
      <AppShell sidebar={<AppSidebar onSearch={openPalette} onNewTask={startFreshTask} />}>
        <Outlet />
      </AppShell>
      <TaskSearchDialog open={paletteOpen} onOpenChange={setPaletteOpen} />
      <ShortcutSheet open={shortcutsOpen} onOpenChange={setShortcutsOpen} />
    </TaskDialogs>
  )
}
