/*
 * Lets the person choose a preview's size from a short menu behind an icon button. The choice
 * belongs to the caller: `zoom` comes in, the step equal to it is ticked and named in the button's
 * label, and a click only reports a value through `onChange`. Nothing looks different until the
 * caller passes the new value back.
 */
import { ZoomIn } from 'lucide-react'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'

const ZOOM_STEPS = [
  { value: 'fit', label: 'Fit to panel' },
  { value: 1, label: 'Actual size' },
  { value: 1.5, label: 'Larger' },
  { value: 2, label: 'Largest' },
] as const

/**
 * Derived from the table, so it is `'fit' | 1 | 1.5 | 2`, and a step added above widens it.
 * Without `as const` it would be just `string | number`.
 */
export type Zoom = (typeof ZOOM_STEPS)[number]['value']

export function ZoomMenu({ zoom, onChange }: { zoom: Zoom; onChange: (zoom: Zoom) => void }) {
  const current = ZOOM_STEPS.find(({ value }) => value === zoom)
  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<IconButton label={`Preview size: ${current?.label}`} />}>
        <ZoomIn />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-44">
        <DropdownMenuLabel className="text-muted-foreground text-xs">Preview size</DropdownMenuLabel>
        {ZOOM_STEPS.map(({ value, label }) => (
          <DropdownMenuCheckboxItem
            key={value}
            checked={value === zoom}
            closeOnClick
            onClick={() => onChange(value)}
          >
            {label}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
