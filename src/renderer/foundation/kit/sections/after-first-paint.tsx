import { type ReactNode, useDeferredValue } from 'react'

/** Draws its children a moment after the rest, so that a new screen does not wait for what nobody sees yet. */
export function AfterFirstPaint({ placeholder, children }: { placeholder?: ReactNode; children: ReactNode }) {
  return useDeferredValue(true, false) ? children : placeholder
}
