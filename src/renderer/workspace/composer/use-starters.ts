import { type KeyboardEvent, useId, useState } from 'react'
import { STARTERS } from '../../foundation/copy/index.ts'
import { slashQuery } from './draft-text.ts'

const MAX_ROWS = 6

/** The list of starters that opens while the text begins with a slash. The focus stays in the field. */
export function useStarters(text: string, onChoose: (prompt: string) => void) {
  const id = useId()
  const query = slashQuery(text)
  const [list, setList] = useState({ query, highlighted: 0, dismissed: false })
  // A dismissed list stays closed until the slash itself is deleted.
  if (list.query !== query)
    setList({ query, highlighted: 0, dismissed: list.dismissed && query !== undefined })

  const rows =
    query === undefined || list.dismissed
      ? []
      : STARTERS.filter(({ label }) => label.toLowerCase().includes(query)).slice(0, MAX_ROWS)
  const highlight = (row: number) => setList({ ...list, highlighted: (row + rows.length) % rows.length })

  /** True when the key was the list's. */
  function takeKey({ key, shiftKey }: KeyboardEvent): boolean {
    const row = rows[list.highlighted]
    if (!row) return false
    if (key === 'ArrowDown') highlight(list.highlighted + 1)
    else if (key === 'ArrowUp') highlight(list.highlighted - 1)
    else if (key === 'Escape') setList({ ...list, dismissed: true })
    else if (key === 'Enter' && !shiftKey) onChoose(row.prompt)
    else return false
    return true
  }

  const rowId = (row: number) => `${id}-${row}`
  return { id, rowId, rows, highlighted: list.highlighted, highlight, onChoose, takeKey }
}

export type Starters = ReturnType<typeof useStarters>
