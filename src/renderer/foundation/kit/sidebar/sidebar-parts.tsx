/*
 * Makes the sidebar's plain layout parts from one factory, so that they share their markers, class
 * merging and `render` support. Some classes react to `data-collapsible` on the `group/sidebar`
 * element around them, which has the value "icon" only while the sidebar is closed to a strip.
 */
import { useRender } from '@base-ui/react/use-render'
import { cn } from '../cn.ts'

/** A layout part of the sidebar: one element with its markers and classes, which `render` may replace. */
function sidebarPart(name: string, tag: 'div' | 'ul' | 'li', classes: string) {
  // biome-ignore lint/correctness/noComponentHookFactories: each part is made once, when this module loads.
  return function SidebarPart({ render, className, ...props }: useRender.ComponentProps<'div'>) {
    // `className` is joined to the part's own classes, while the other props come last and may
    // replace the markers.
    return useRender({
      defaultTagName: tag,
      render,
      props: {
        'data-slot': `sidebar-${name}`,
        'data-sidebar': name,
        className: cn(classes, className),
        ...props,
      },
    })
  }
}

export const SidebarHeader = sidebarPart('header', 'div', 'flex flex-col gap-2 p-2')

export const SidebarContent = sidebarPart(
  'content',
  'div',
  'flex min-h-0 flex-1 flex-col overflow-auto [scrollbar-width:none] group-data-[collapsible=icon]/sidebar:overflow-hidden',
)

export const SidebarGroup = sidebarPart('group', 'div', 'relative flex w-full min-w-0 flex-col p-2')

/**
 * In the icon strip the margin of -2rem cancels the label's height of 2rem, so the rows below move
 * up while it fades.
 */
export const SidebarGroupLabel = sidebarPart(
  'group-label',
  'div',
  'flex h-8 shrink-0 items-center rounded-md px-2 font-medium text-foreground/70 text-xs transition-[margin,opacity] duration-200 group-data-[collapsible=icon]/sidebar:-mt-8 group-data-[collapsible=icon]/sidebar:opacity-0',
)

export const SidebarGroupContent = sidebarPart('group-content', 'div', 'w-full text-sm')

export const SidebarMenu = sidebarPart('menu', 'ul', 'flex w-full min-w-0 flex-col')

export const SidebarMenuItem = sidebarPart('menu-item', 'li', 'relative')
