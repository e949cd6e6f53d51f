/*
 * Lays out the sidebar with the screen beside it, and wires up what opens, closes and sizes the
 * sidebar. AppShell holds the open flag and the width and hands them to the provider. AppShellBody
 * is a component of its own because it reads the sidebar's context, which exists only inside that
 * provider.
 */
import { type CSSProperties, type ReactNode, useRef, useState } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { SidebarInset } from '../../foundation/kit/sidebar/sidebar.tsx'
import { SidebarProvider, useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { useCloseOnNavigation } from '../routing/navigation.ts'
import { FloatingSidebarToggle } from './floating-sidebar-toggle.tsx'
import { RuntimeHealthBanner } from './runtime-health-banner.tsx'
import { SidebarResizeHandle } from './sidebar-resize-handle.tsx'
import { StorageBanner } from './storage-banner.tsx'
import { useSidebarShortcut } from './use-sidebar-shortcut.ts'
import { useSidebarWidth } from './use-sidebar-width.ts'
import { useDesktopChrome } from './window-chrome.ts'

/** The frame of every screen: the sidebar on the tinted ground, and beside it the sheet. */
export function AppShell({ sidebar, children }: { sidebar: ReactNode; children: ReactNode }) {
  // Not stored, unlike the width: the sidebar starts open on each mount.
  const [open, setOpen] = useState(true)
  const [width, commitWidth] = useSidebarWidth()
  // Through this the resize handle changes the width on the element itself during a drag, without
  // a render.
  const providerRef = useRef<HTMLDivElement>(null)

  return (
    <SidebarProvider
      ref={providerRef}
      open={open}
      onOpenChange={setOpen}
      className="h-full min-h-0"
      style={{ '--sidebar-width': `${width}px` } as CSSProperties}
    >
      {sidebar}
      <AppShellBody
        resizeHandle={<SidebarResizeHandle width={width} onCommit={commitWidth} providerRef={providerRef} />}
      >
        {children}
      </AppShellBody>
    </SidebarProvider>
  )
}

function AppShellBody({ resizeHandle, children }: { resizeHandle: ReactNode; children: ReactNode }) {
  const { open, isMobile, toggleSidebar, setOpenMobile } = useSidebar()
  const desktop = useDesktopChrome()
  useSidebarShortcut(toggleSidebar)
  // Navigation closes the mobile sidebar only; the open flag above is not touched.
  useCloseOnNavigation(() => setOpenMobile(false))
  // From the md breakpoint up the outer box drags the window. The column inside opts out again, or
  // its banners and the screen could not be pressed.
  return (
    <>
      {!isMobile && resizeHandle}
      {/* The gutter around the sheet drags the window. */}
      <div id="app-content" className={cn('flex min-w-0 flex-1 md:window-drag md:p-2', open && 'md:pl-0')}>
        <div className="window-no-drag flex min-w-0 flex-1 flex-col">
          <StorageBanner />
          <RuntimeHealthBanner />
          <SidebarInset className="min-h-0 bg-transparent md:z-10">
            <ContentCard>{children}</ContentCard>
          </SidebarInset>
        </div>
      </div>
      {desktop && <FloatingSidebarToggle />}
    </>
  )
}

/** The card around a screen. It turns transparent when the screen draws its own and sets `data-app-content-cards`. */
function ContentCard({ children }: { children: ReactNode }) {
  // The second line of classes applies as soon as a descendant carries the attribute, so a screen
  // needs no prop to turn the card off. The clipping goes with it, which leaves room for the
  // shadows of the screen's own cards.
  return (
    <div
      className={cn(
        'relative flex min-h-0 flex-1 flex-col overflow-clip bg-background md:rounded-lg md:shadow-sm',
        'has-data-app-content-cards:overflow-visible has-data-app-content-cards:bg-transparent has-data-app-content-cards:shadow-none',
      )}
    >
      {children}
    </div>
  )
}
