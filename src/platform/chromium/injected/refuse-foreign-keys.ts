import { report } from './report.ts'

/**
 * A key that a caller presses was meant for the page, whose scripts may move the focus into a frame of another site
 * even between the press and the release. So that frame refuses it on arrival. The person's own keys pass.
 */
export function refuseForeignKeys(): void {
  for (const name of ['keydown', 'keypress', 'keyup'] as const) {
    window.addEventListener(
      name,
      event => {
        // The time that `keyStroke` gives to a caller's keys.
        if (event.timeStamp !== 0 || !event.isTrusted || sharesOriginWithTop()) return
        event.preventDefault()
        event.stopImmediatePropagation()
        report({ kind: 'key-refused' })
      },
      true,
    )
  }
}

function sharesOriginWithTop(): boolean {
  try {
    return Boolean(window.top?.document)
  } catch {
    return false
  }
}
