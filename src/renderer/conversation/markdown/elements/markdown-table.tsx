/*
 * Draws a table with two buttons that appear on hover or when focus is inside, so they also show
 * for the keyboard. One copies the cells as tab-separated text, the other opens a dialog that
 * draws the same children in a second, larger table. What is copied is read from the drawn page,
 * not from the Markdown tree.
 */
import { Check, Copy, Maximize2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { useCopy } from '../../../foundation/clipboard.ts'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../../foundation/kit/popups/dialog.tsx'
import { IconTooltip } from '../../../foundation/kit/popups/tooltip.tsx'
import { ScrollBox } from '../../../foundation/kit/sections/scroll-box.tsx'
import type { ElementProps } from '../render-node.ts'

export function MarkdownTable({ children }: ElementProps) {
  // Points at the table in the message, not at the one in the dialog, so copying does not depend
  // on the dialog.
  const table = useRef<HTMLTableElement>(null)
  const [copied, copy] = useCopy()
  const [expanded, setExpanded] = useState(false)

  return (
    <div data-slot="table-container" className="group/table relative rounded-md border">
      <ScrollBox>
        <table ref={table}>{children}</table>
      </ScrollBox>
      <div className="absolute top-1.5 right-1.5 flex gap-1.5 rounded-sm bg-background opacity-0 transition-opacity group-focus-within/table:opacity-100 group-hover/table:opacity-100">
        <IconTooltip label={copied ? 'Copied' : 'Copy table'}>
          <Button
            variant="outline"
            size="icon-xs"
            aria-label={copied ? 'Copied table' : 'Copy table'}
            onClick={() => table.current && copy(tabSeparated(table.current))}
          >
            {copied ? <Check /> : <Copy />}
          </Button>
        </IconTooltip>
        <IconTooltip label="Expand table">
          <Button
            variant="outline"
            size="icon-xs"
            aria-label="Expand table"
            onClick={() => setExpanded(true)}
          >
            <Maximize2 />
          </Button>
        </IconTooltip>
      </div>
      <Dialog open={expanded} onOpenChange={setExpanded}>
        <DialogContent className="flex max-h-[90vh] w-[90vw] flex-col pt-12 sm:max-w-none">
          <DialogTitle className="sr-only">Expanded table</DialogTitle>
          <ScrollBox className="markdown">
            <table>{children}</table>
          </ScrollBox>
        </DialogContent>
      </Dialog>
    </div>
  )
}

/**
 * Rows become lines, and tabs part the cells. `shownText` first turns each run of white space in a
 * cell into one space, so a break or tab inside a cell cannot start a new row or column: `10`
 * above `20` is copied as `10 20`.
 */
const tabSeparated = ({ rows }: HTMLTableElement): string =>
  [...rows].map(({ cells }) => [...cells].map(shownText).join('\t')).join('\n')

// biome-ignore lint/performance/useDomNodeTextContent: It would join "10" and "20" where only a line break parts them.
const shownText = ({ innerText }: HTMLElement) => innerText.replace(/\s+/g, ' ').trim()
