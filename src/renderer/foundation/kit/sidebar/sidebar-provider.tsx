/*
 * Keeps the sidebar's state and hands it to the components below through context. There are two
 * separate flags, one for the sidebar beside the content and one for the sheet on a narrow window,
 * and `toggleSidebar` flips the one in use. The wrapper also sets the widths as CSS variables that
 * the sidebar's classes read.
 */
import {
  type ComponentProps,
  type CSSProperties,
  createContext,
  type SetStateAction,
  use,
  useMemo,
  useState,
} from 'react'
import { useMediaQuery } from '../../use-media-query.ts'
import { cn } from '../cn.ts'

/**
 * Tailwind's default `md` begins at this width, and the sidebar's own classes use `md`, so the two
 * must change together.
 */
const SIDEBAR_MOBILE_BREAKPOINT = 768
const SIDEBAR_WIDTH = '16rem'
const SIDEBAR_WIDTH_ICON = '3rem'

interface SidebarState {
  state: 'expanded' | 'collapsed'
  /** Of the sidebar beside the content, on a wide window. */
  open: boolean
  setOpen: (next: SetStateAction<boolean>) => void
  isMobile: boolean
  /** Of the sheet that takes its place on a narrow one. */
  openMobile: boolean
  setOpenMobile: (open: boolean) => void
  toggleSidebar: () => void
}

const SidebarContext = createContext<SidebarState | undefined>(undefined)

export function useSidebar(): SidebarState {
  const sidebar = use(SidebarContext)
  if (!sidebar) throw new Error('useSidebar() must be used inside a <SidebarProvider>.')
  return sidebar
}

interface ProviderProps extends ComponentProps<'div'> {
  defaultOpen?: boolean
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

export function SidebarProvider({
  defaultOpen = true,
  open: givenOpen,
  onOpenChange,
  className,
  style,
  ...props
}: ProviderProps) {
  const isMobile = useIsMobile()
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const [openMobile, setOpenMobile] = useState(false)
  // A given `open` wins, even when it is false; the own state counts only without one.
  const open = givenOpen ?? ownOpen

  const sidebar = useMemo((): SidebarState => {
    // With `onOpenChange` the own state is not written, so the parent must pass the new value back
    // as `open`. An updater function gets `open` as this render saw it.
    const setOpen: SidebarState['setOpen'] = next =>
      (onOpenChange ?? setOwnOpen)(typeof next === 'function' ? next(open) : next)
    return {
      state: open ? 'expanded' : 'collapsed',
      open,
      setOpen,
      isMobile,
      openMobile,
      setOpenMobile,
      toggleSidebar: () => (isMobile ? setOpenMobile(!openMobile) : setOpen(!open)),
    }
  }, [open, onOpenChange, isMobile, openMobile])

  const widths = {
    '--sidebar-width': SIDEBAR_WIDTH,
    '--sidebar-width-icon': SIDEBAR_WIDTH_ICON,
  } as CSSProperties
  return (
    <SidebarContext value={sidebar}>
      <div
        data-slot="sidebar-wrapper"
        style={{ ...widths, ...style }}
        className={cn(
          'group/sidebar-wrapper flex min-h-svh w-full has-data-[variant=inset]:bg-sidebar',
          className,
        )}
        {...props}
      />
    </SidebarContext>
  )
}

/**
 * The limit is 767px, so a window of exactly 768px counts as wide.
 */
const useIsMobile = (): boolean => useMediaQuery(`(max-width: ${SIDEBAR_MOBILE_BREAKPOINT - 1}px)`)
