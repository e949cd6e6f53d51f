import { useState } from 'react'

/**
 * Keeps the rows of a list in the order in which it opened. It comes with the latest change first, so that a row would
 * jump to the top, from under the pointer, with every change that is made to it.
 */
export function useKeptPlaces<Row extends { id: string }>(rows: readonly Row[] | undefined) {
  const [opened, setOpened] = useState(rows)
  if (!opened && rows) setOpened(rows)
  const places = new Map(opened?.map(({ id }, place) => [id, place]))
  // What came later is the newest, and goes before them.
  const placeOf = ({ id }: Row) => places.get(id) ?? -1
  return rows?.toSorted((one, other) => placeOf(one) - placeOf(other))
}
