/** What menus, select lists and the palette share, so that they look like one thing. */

export const LIST_POPUP = [
  'popup-motion popup-slide max-h-(--available-height) min-w-32 overflow-y-auto overflow-x-hidden',
  'rounded-lg bg-popover p-1 text-foreground shadow-md outline-none',
]

export const LIST_ITEM = [
  'relative flex min-h-8 w-full shrink-0 cursor-pointer select-none items-center gap-2 rounded-md px-2 py-1.5',
  'text-sm outline-none',
  "[&_svg:not([class*='size-'])]:size-4 [&_svg:not([class*='text-'])]:text-muted-foreground",
]

/** The states of an item of Base UI; the palette's library names them differently. */
export const LIST_ITEM_STATES =
  'data-disabled:pointer-events-none data-highlighted:bg-accent data-disabled:opacity-50'

export const CHECK_SLOT = 'pointer-events-none absolute right-2 flex size-4 items-center justify-center'

/** Only a Mac is sure to blur on its graphics card. In software the blur costs some 60 ms for every frame. */
export const BACKDROP =
  'fixed inset-0 z-50 bg-black/10 in-data-[os=darwin]:backdrop-blur-xs transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0'

/** The options of a popup that say where it stands. */
export type Placement = 'side' | 'sideOffset' | 'align' | 'alignOffset'
