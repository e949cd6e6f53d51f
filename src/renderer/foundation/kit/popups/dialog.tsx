/*
 * Wraps Base UI's dialog in the kit's look. The caller puts a trigger or an `open` state on
 * `Dialog` and fills `DialogContent`, which brings its own portal, backdrop and corner button.
 * Title, description and close buttons reach the dialog through Base UI's context, so they must
 * stand inside `Dialog`; the title and description also name and describe the popup for assistive
 * technology.
 */
import { Dialog as Primitive } from '@base-ui/react/dialog'
import { X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from '../buttons/button.tsx'
import { cn, type Styled } from '../cn.ts'
import { NativeSurface } from './native-overlay.tsx'
import { BACKDROP } from './popup-look.ts'

export const Dialog = Primitive.Root

export function DialogClose(props: Primitive.Close.Props) {
  return <Primitive.Close data-slot="dialog-close" {...props} />
}

type ContentProps = Styled<Primitive.Popup.Props> & { showCloseButton?: boolean }

export function DialogContent({ showCloseButton = true, className, children, ...props }: ContentProps) {
  // `NativeSurface` must stay inside the portal, which mounts its children only while the dialog
  // is open or closing. Outside it, the count would be held as long as this component is mounted,
  // and the browser view would stay hidden behind a closed dialog.
  return (
    <DialogPortal>
      <NativeSurface mode="modal">
        <DialogOverlay />
        <Primitive.Popup
          data-slot="dialog-content"
          className={cn(
            'popup-motion fixed top-1/2 left-1/2 z-50 grid w-[calc(100%-2rem)] -translate-1/2 grid-cols-1 gap-4 sm:max-w-md',
            'rounded-xl bg-popover p-5 text-foreground text-sm shadow-lg outline-none',
            className,
          )}
          {...props}
        >
          {children}
          {showCloseButton && <CornerCloseButton slot="dialog-close" />}
        </Primitive.Popup>
      </NativeSurface>
    </DialogPortal>
  )
}

function DialogPortal(props: Primitive.Portal.Props) {
  return <Primitive.Portal data-slot="dialog-portal" {...props} />
}

function DialogOverlay() {
  return <Primitive.Backdrop data-slot="dialog-overlay" className={BACKDROP} />
}

/**
 * Base UI merges its closing behaviour into the `Button` given as `render`, so there is one button
 * element and not two nested ones. The icon has no text, hence the hidden "Close".
 */
export function CornerCloseButton({ slot }: { slot: 'dialog-close' | 'sheet-close' }) {
  return (
    <Primitive.Close
      data-slot={slot}
      render={
        <Button variant="ghost" size="icon-sm" className="absolute top-3 right-3 text-muted-foreground" />
      }
    >
      <X />
      <span className="sr-only">Close</span>
    </Primitive.Close>
  )
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dialog-header" className={cn('flex flex-col gap-1.5', className)} {...props} />
}

/**
 * The right padding keeps a long title from running under the corner button.
 */
export function DialogTitle({ className, ...props }: Styled<Primitive.Title.Props>) {
  return (
    <Primitive.Title
      data-slot="dialog-title"
      className={cn('wrap-anywhere pr-6 font-medium text-base', className)}
      {...props}
    />
  )
}

export function DialogDescription({ className, ...props }: Styled<Primitive.Description.Props>) {
  return (
    <Primitive.Description
      data-slot="dialog-description"
      className={cn(
        'wrap-anywhere text-muted-foreground text-sm [&_a:hover]:text-foreground [&_a]:underline',
        className,
      )}
      {...props}
    />
  )
}

/**
 * Off by default, unlike the option of the same name on `DialogContent`, which draws the corner
 * cross.
 */
type FooterProps = ComponentProps<'div'> & { showCloseButton?: boolean }

export function DialogFooter({ showCloseButton = false, className, children, ...props }: FooterProps) {
  // In a narrow window the buttons are stacked in reverse, so the last child, the rightmost one in
  // a wide window, comes out on top.
  return (
    <div
      data-slot="dialog-footer"
      className={cn('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
      {...props}
    >
      {children}
      {showCloseButton && (
        <Primitive.Close render={<Button variant="outline" data-slot={undefined} />}>Close</Primitive.Close>
      )}
    </div>
  )
}
