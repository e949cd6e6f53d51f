/*
 * Draws the search controls for a web page and keeps no state itself: the query, the count and the
 * calls come in as props from `useFind`. Each change to the text begins a new search, while Enter
 * and the arrow buttons step through the current one. A dash takes the place of the count while
 * there is no result, as before the first answer or after a blank query.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import { Input } from '../../foundation/kit/fields/input.tsx'
import type { Find } from './use-find.ts'

export function FindBar({ input, query, result, type, step, closeFind }: Find) {
  return (
    <search className="flex items-center px-2 py-1">
      <Input
        ref={input}
        aria-label="Find on page"
        placeholder="Find on page"
        value={query}
        autoFocus
        spellCheck={false}
        className="h-7 px-2.5 md:text-ui"
        onChange={event => type(event.target.value)}
        onKeyDown={({ key, shiftKey }) => {
          // Shift reverses the direction, so Shift+Enter does what the "Previous match" button
          // does.
          if (key === 'Enter') step({ forward: !shiftKey })
          else if (key === 'Escape') closeFind()
        }}
      />
      <span
        role="status"
        className="min-w-12 shrink-0 px-1 text-center text-muted-foreground text-xs tabular-nums"
      >
        {result ? `${result.activeMatchOrdinal}/${result.matches}` : '—'}
      </span>
      <IconButton label="Previous match" onClick={() => step({ forward: false })}>
        <ChevronUp />
      </IconButton>
      <IconButton label="Next match" onClick={() => step({ forward: true })}>
        <ChevronDown />
      </IconButton>
      <IconButton label="Close find" onClick={closeFind}>
        <X />
      </IconButton>
    </search>
  )
}
