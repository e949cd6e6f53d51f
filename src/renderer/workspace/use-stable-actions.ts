import { useLayoutEffect, useRef, useState } from 'react'

type Action = (...args: never[]) => unknown

/**
 * The same functions on every render, each of which calls the newest one of its name. They can be handed to memoised
 * components without redrawing them, and be called after an `await` without seeing old state.
 */
export function useStableActions<Actions extends Record<keyof Actions, Action>>(actions: Actions): Actions {
  const newest = useRef(actions)
  useLayoutEffect(() => {
    newest.current = actions
  })
  const [stable] = useState(() => {
    const names = Object.keys(actions) as (keyof Actions)[]
    const forwarded = names.map(name => [name, (...args: never[]) => newest.current[name](...args)])
    return Object.fromEntries(forwarded) as Actions
  })
  return stable
}
