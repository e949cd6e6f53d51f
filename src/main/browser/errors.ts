import type { ToolDecision } from '../../shared/daemon/thread-items.ts'

/** A failure of the task browser. The model reads its code and its message, the person only the message. */
export abstract class BrowserError<Code extends string = string> extends Error {
  readonly code: Code
  /** Present when an interaction was refused or put off, so that nothing happened in the page. */
  readonly decision: ToolDecision | undefined

  constructor(code: Code, message: string, decision?: ToolDecision) {
    super(message)
    this.code = code
    this.decision = decision
  }
}

/** An input that the policy refuses. */
export class BrowserPolicyError extends BrowserError<
  | 'INVALID_TASK'
  | 'INVALID_URL'
  | 'UNSAFE_SCHEME'
  | 'URL_CREDENTIALS'
  | 'INVALID_SELECTOR'
  | 'INPUT_TOO_LARGE'
  | 'INVALID_KEY'
  | 'INVALID_WAIT'
  | 'INVALID_READ_LIMIT'
  | 'INVALID_SNAPSHOT_LIMIT'
> {
  override readonly name = 'BrowserPolicyError'
}

export class BrowserServiceError extends BrowserError<
  | 'BROWSER_UNAVAILABLE'
  | 'TASK_NOT_CONNECTED'
  | 'TASK_DISCONNECTED'
  | 'TAB_NOT_FOUND'
  | 'INVALID_BOUNDS'
  | 'CONTROL_DENIED'
  | 'CONTROL_CHANGED'
  | 'TURN_ENDED'
  | 'NO_PAGE'
  | 'NO_HISTORY'
  | 'FORM_SENT_AGAIN'
  | 'REF_REQUIRED'
  | 'MUTATION_APPROVAL_HELD'
  | 'MUTATION_APPROVAL_REQUIRED'
  | 'MUTATION_TARGET_CHANGED'
  | 'NAVIGATION_FAILED'
  | 'NAVIGATION_TIMEOUT'
  | 'DOWNLOAD_REFUSED'
  | 'INTERACTION_FAILED'
  | 'INVALID_SELECTOR'
  | 'INVALID_WAIT_TEXT'
  | 'WAIT_TIMEOUT'
  | 'SCREENSHOT_UNAVAILABLE'
  | 'INVALID_FIND_QUERY'
> {
  override readonly name = 'BrowserServiceError'
}

export class BrowserStaleElementError extends BrowserError<'STALE_ELEMENT'> {
  override readonly name = 'BrowserStaleElementError'
  readonly snapshotRequired = true

  constructor() {
    super('STALE_ELEMENT', 'The browser element reference is stale. Take a new snapshot and retry.')
  }
}

/** The platform's errors have codes too ("FAILED", "CLOSED"), which must not pass for the browser's own. */
export const withoutForeignCode = (error: unknown): unknown =>
  error instanceof Error && !(error instanceof BrowserError)
    ? new Error(error.message, { cause: error })
    : error

export const errorCode = (error: unknown): string =>
  error instanceof BrowserError ? error.code : 'BROWSER_ACTION_FAILED'
