/*
 * Draws the rows of starters as a listbox, with the state and handlers it is given by
 * `useStarters`. The pointer moves the same highlight as the arrow keys, and pressing a row hands
 * its prompt to `onChoose`. Rows are keyed by label, so two starters must not share one.
 */
import { COPY } from '../../foundation/copy/index.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { LIST_ITEM } from '../../foundation/kit/popups/popup-look.ts'
import type { Starters } from './use-starters.ts'

export function StarterList({ id, rowId, rows, highlighted, highlight, onChoose }: Starters) {
  return (
    <div id={id} role="listbox" aria-label={COPY.conversation.starterListLabel} className="border-b p-2">
      {rows.map(({ label, prompt, icon: Icon }, row) => (
        <div
          key={label}
          id={rowId(row)}
          role="option"
          tabIndex={-1}
          aria-selected={row === highlighted}
          onPointerMove={() => highlight(row)}
          onMouseDown={event => {
            event.preventDefault() // The field keeps the focus.
            onChoose(prompt)
          }}
          className={cn(LIST_ITEM, 'aria-selected:bg-accent')}
        >
          <Icon />
          <span className="truncate">{label}</span>
        </div>
      ))}
    </div>
  )
}
