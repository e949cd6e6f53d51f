import { ChevronRight } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { followEnd } from './follow-end.ts'

const DISCLOSURE_BODY_MAX_PX = 280

/** The open flag, as the props of a button and of the body that it folds. */
export function useDisclosure(startsOpen = false) {
  const id = useId()
  const [open, setOpen] = useState(startsOpen)
  return {
    open,
    button: { open, 'aria-controls': id, onClick: () => setOpen(!open) },
    body: { open, id },
  }
}

export function DisclosureButton({
  open,
  className,
  children,
  ...props
}: ComponentProps<'button'> & { open: boolean }) {
  return (
    <button
      type="button"
      aria-expanded={open}
      className={cn(
        'flex min-w-0 max-w-full items-center gap-1 rounded-sm text-left text-muted-foreground text-ui transition-colors hover:text-foreground',
        className,
      )}
      {...props}
    >
      {children}
      <ChevronRight className={cn('size-3.5 transition-[rotate] duration-200', open && 'rotate-90')} />
    </button>
  )
}

interface DisclosureBodyProps {
  id: string
  open: boolean
  /** For content that grows: the box stays at its end until the reader scrolls away. */
  followsEnd?: boolean
  className?: string
  children: ReactNode
}

export function DisclosureBody({ id, open, followsEnd, className, children }: DisclosureBodyProps) {
  // Drawn lazily: most are never opened, of hundreds in a long task. It then stays, so that closing can animate.
  const [wasOpened, setWasOpened] = useState(open)
  if (open && !wasOpened) setWasOpened(true)

  return (
    <div
      id={id}
      inert={!open}
      className={cn(
        'grid grid-cols-1 transition-[grid-template-rows,opacity,margin] duration-200',
        open ? 'mt-2 grid-rows-[1fr]' : 'grid-rows-[0fr] opacity-0',
      )}
    >
      {wasOpened && (
        <ScrollBox ref={followsEnd ? followEnd : undefined} style={{ maxHeight: DISCLOSURE_BODY_MAX_PX }}>
          <div className={cn('ml-0.5 border-l pr-1 pl-3', className)}>{children}</div>
        </ScrollBox>
      )}
    </div>
  )
}
