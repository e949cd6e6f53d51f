import { report } from './report.ts'

/** The top frame's, which frames of the same origin can reach. */
declare global {
  interface Window {
    orvoContentScript: { isKeyExpected(): boolean }
  }
}

let isExpected = false

/** From now on this document takes the keys that a caller presses. */
export function expectKey(): true {
  isExpected = true
  return true
}

export const isKeyExpected = () => isExpected

/**
 * A key that a caller presses is meant for one document. By the time it arrives, the page may have moved the focus into a
 * frame of another site, even between the press and the release, or another document may have taken its place. So every
 * document of a view refuses such keys until it is told to expect them. The person's own keys pass.
 */
export function refuseUnexpectedKeys(): void {
  for (const name of ['keydown', 'keypress', 'keyup'] as const) {
    window.addEventListener(
      name,
      event => {
        // The time that `keyStroke` gives to a caller's keys.
        if (event.timeStamp !== 0 || !event.isTrusted || topExpectsKey()) return
        event.preventDefault()
        event.stopImmediatePropagation()
        // The release often comes when the press has led to another page, and so has done its work.
        if (name !== 'keyup') report({ kind: 'key-refused', top: window === window.top })
      },
      true,
    )
  }
}

function topExpectsKey(): boolean {
  try {
    return window.top?.orvoContentScript.isKeyExpected() === true
  } catch {
    return false // The page is of another origin.
  }
}
