/*
 * Draws the sidebar in one of three forms: a fixed column that never closes, a sheet on a narrow
 * window, or a panel that slides on a wide one. `Sidebar` chooses the form, and the open state
 * comes from the provider, so it must stand inside one. The sliding form writes its state into
 * data attributes, which the parts inside it and `SidebarInset` beside it read in their classes.
 */
import type { ComponentProps, CSSProperties } from 'react'
import { cn } from '../cn.ts'
import { Sheet, SheetContent, SheetDescription, SheetHeader, SheetTitle } from '../popups/sheet.tsx'
import { useSidebar } from './sidebar-provider.tsx'

const SIDEBAR_WIDTH_MOBILE = '18rem'

interface SidebarProps extends ComponentProps<'div'> {
  side?: 'left' | 'right'
  /** "floating" and "inset" are set in from the window's edge. */
  variant?: 'sidebar' | 'floating' | 'inset'
  /** What is left of it once it is closed: nothing, a strip of icons, or all. */
  collapsible?: 'offcanvas' | 'icon' | 'none'
}

/**
 * "none" is tested before the window's width, so such a sidebar stays a column on a narrow window
 * too. The sheet gets only `side` and the children; `className` and the other props reach the
 * other two forms.
 */
export function Sidebar({
  side = 'left',
  variant = 'sidebar',
  collapsible = 'offcanvas',
  ...props
}: SidebarProps) {
  const { isMobile } = useSidebar()
  if (collapsible === 'none') {
    // Joined here and set after the spread, since `props.className` would otherwise replace these
    // classes.
    const className = cn('flex h-full w-(--sidebar-width) flex-col bg-sidebar', props.className)
    return <div data-slot="sidebar" {...props} className={className} />
  }
  if (isMobile) return <SidebarSheet side={side}>{props.children}</SidebarSheet>
  return <SlidingSidebar {...{ side, variant, collapsible }} {...props} />
}

/**
 * The portal puts the sheet outside the provider's wrapper in the page, where `--sidebar-width` is
 * not inherited, so the panel sets its own. The hidden header gives the dialog a name and a
 * description for assistive technology.
 */
function SidebarSheet({ side, children }: SidebarProps) {
  const { openMobile, setOpenMobile } = useSidebar()
  return (
    <Sheet open={openMobile} onOpenChange={setOpenMobile}>
      <SheetContent
        side={side}
        showCloseButton={false}
        data-slot="sidebar"
        data-sidebar="sidebar"
        data-mobile="true"
        className="w-(--sidebar-width) bg-ground"
        style={{ '--sidebar-width': SIDEBAR_WIDTH_MOBILE } as CSSProperties}
      >
        <SheetHeader className="sr-only">
          <SheetTitle>Sidebar</SheetTitle>
          <SheetDescription>Navigation panel, shown as a sheet on small screens.</SheetDescription>
        </SheetHeader>
        <div className="flex size-full flex-col">{children}</div>
      </SheetContent>
    </Sheet>
  )
}

/** While its edge is dragged, the sidebar follows the pointer at once. */
const SLIDE = 'duration-200 ease-linear group-data-[resizing=true]/sidebar-wrapper:transition-none'

/** The sidebar itself is fixed to the window; an empty gap in the page's flow moves the content beside it. */
function SlidingSidebar({ side, variant, collapsible, className, children, ...props }: SidebarProps) {
  const { state, open } = useSidebar()
  // Empty while open, so the classes that ask for "icon" or "offcanvas" apply only once the
  // sidebar is closed.
  const collapsed = open ? '' : collapsible
  const isSetIn = variant !== 'sidebar'
  // Gap and container must change width together, or the content and the sidebar would drift
  // apart. With a root size of 16px, a set-in icon strip has a gap of 48 + 16 = 64px and a
  // container of 48 + 18 = 66px, of which the padding takes 16px.
  return (
    <div
      data-slot="sidebar"
      data-state={state}
      data-collapsible={collapsed}
      data-variant={variant}
      data-side={side}
      className="group/sidebar peer hidden md:block"
    >
      <div
        data-slot="sidebar-gap"
        className={cn(
          'w-(--sidebar-width) transition-[width]',
          SLIDE,
          collapsed === 'offcanvas' && 'w-0',
          collapsed === 'icon' &&
            (isSetIn ? 'w-[calc(var(--sidebar-width-icon)+16px)]' : 'w-(--sidebar-width-icon)'),
        )}
      />
      <div
        data-slot="sidebar-container"
        data-side={side}
        // What has left the window must not take the keyboard's focus.
        inert={collapsed === 'offcanvas'}
        className={cn(
          'fixed inset-y-0 z-10 flex w-(--sidebar-width) transition-[translate,width]',
          SLIDE,
          side === 'left' ? 'left-0' : 'right-0',
          isSetIn ? 'p-2' : side === 'left' ? 'border-r' : 'border-l',
          collapsed === 'offcanvas' && (side === 'left' ? '-translate-x-full' : 'translate-x-full'),
          collapsed === 'icon' &&
            (isSetIn ? 'w-[calc(var(--sidebar-width-icon)+18px)]' : 'w-(--sidebar-width-icon)'),
          className,
        )}
        {...props}
      >
        <div
          data-slot="sidebar-inner"
          data-sidebar="sidebar"
          className={cn(
            'flex size-full flex-col bg-sidebar',
            variant === 'floating' && 'rounded-lg shadow-sm',
          )}
        >
          {children}
        </div>
      </div>
    </div>
  )
}

/** The content beside the sidebar. */
export function SidebarInset({ className, ...props }: ComponentProps<'main'>) {
  // The `peer` classes see only an earlier sibling, so this must come after the `Sidebar` under
  // the same parent. Beside an open inset sidebar the left margin goes, because the sidebar's own
  // padding already leaves 8px there.
  return (
    <main
      data-slot="sidebar-inset"
      className={cn(
        'relative flex w-full min-w-0 flex-1 flex-col bg-background',
        'md:peer-data-[variant=inset]:m-2 md:peer-data-[variant=inset]:peer-data-[state=expanded]:ml-0',
        'md:peer-data-[variant=inset]:rounded-lg md:peer-data-[variant=inset]:shadow-sm',
        className,
      )}
      {...props}
    />
  )
}
