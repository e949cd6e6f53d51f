/**
 * "Stop" appears where "Send" was, so a double click would press both. Its second click therefore does nothing on a
 * button that looks different from the one that the first fell on. A third click counts, for then it is meant.
 */
export function guardAgainstDoubleClicks(): void {
  let first: string | undefined
  const guard = (event: MouseEvent) => {
    const button = event.target instanceof Element ? event.target.closest('button') : null
    const look = button?.innerHTML
    if (event.detail !== 2) first = look
    else if (first && look && look !== first) {
      event.stopPropagation()
      // Else the button would take the focus, and the next space would press it.
      event.preventDefault()
    }
  }
  for (const type of ['mousedown', 'click'] as const) window.addEventListener(type, guard, true)
}
