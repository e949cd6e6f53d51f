/** What a task's browser may load, and the limits on what an action may ask for. */
import { createHash } from 'node:crypto'
import { BrowserPolicyError } from './errors.ts'

export const MAX_URL_CHARS = 4096
export const MAX_INPUT_CHARS = 50_000
const MAX_SELECTOR_CHARS = 2000
const MAX_WAIT_MS = 30_000
const MAX_TASK_ID_CHARS = 512

const SAFE_KEYS: ReadonlySet<string> = new Set([
  'Enter',
  'Tab',
  'Escape',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Backspace',
  'Delete',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'Space',
])

/** The storage partition that holds a task's cookies and site data, across launches. */
export function browserPartitionForTask(taskId: string): string {
  if (taskId.trim() === '' || taskId.length > MAX_TASK_ID_CHARS) {
    throw new BrowserPolicyError('INVALID_TASK', 'Task id is empty or too long.')
  }
  return `persist:orvo-browser-${createHash('sha256').update(taskId).digest('hex').slice(0, 24)}`
}

/** For an address that is asked for. */
export function normalizeBrowserUrl(raw: string): string {
  if (raw === '' || raw.length > MAX_URL_CHARS) {
    throw new BrowserPolicyError('INVALID_URL', 'Browser URL is empty or too long.')
  }
  return webUrl(raw)
}

function webUrl(raw: string): string {
  if (!URL.canParse(raw)) {
    throw new BrowserPolicyError('INVALID_URL', 'Browser URL must be an absolute http or https URL.')
  }
  const url = new URL(raw)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new BrowserPolicyError('UNSAFE_SCHEME', 'Only http and https browser URLs are allowed.')
  }
  if (url.username || url.password) {
    throw new BrowserPolicyError('URL_CREDENTIALS', 'Credentials must not be embedded in a browser URL.')
  }
  return url.href
}

/** Pages may lead to addresses of any length: some sign-ins do. */
export function isAllowedBrowserUrl(raw: string): boolean {
  try {
    webUrl(raw)
    return true
  } catch {
    return false
  }
}

/** Null for an address that the policy refuses, such as that of a blank tab. */
export const browserOrigin = (raw: string): string | null =>
  isAllowedBrowserUrl(raw) ? new URL(raw).origin : null

export function validateSelector(selector: string): string {
  const trimmed = selector.trim()
  if (trimmed === '' || trimmed.length > MAX_SELECTOR_CHARS) {
    throw new BrowserPolicyError('INVALID_SELECTOR', 'Browser selector is empty or too long.')
  }
  return trimmed
}

export function validateBrowserInput(text: string): string {
  if (text.length <= MAX_INPUT_CHARS) return text
  throw new BrowserPolicyError('INPUT_TOO_LARGE', 'Browser input exceeds the 50,000 character limit.')
}

export function validatePressKey(key: string): string {
  if (SAFE_KEYS.has(key) || /^([a-zA-Z\d]|F[1-9]|F1[0-2])$/.test(key)) return key
  throw new BrowserPolicyError('INVALID_KEY', `Unsupported browser key: ${key}`)
}

export function clampWaitMs(value: number | undefined, fallback = 10_000): number {
  const clamped = clamp(value ?? fallback, 0, MAX_WAIT_MS)
  if (clamped !== null) return clamped
  throw new BrowserPolicyError('INVALID_WAIT', 'Browser wait must be a non-negative finite number.')
}

export function clampReadChars(value = 50_000): number {
  const clamped = clamp(value, 1, 100_000)
  if (clamped !== null) return clamped
  throw new BrowserPolicyError('INVALID_READ_LIMIT', 'Browser read limit must be positive.')
}

export function clampSnapshotElements(value = 200): number {
  const clamped = clamp(value, 1, 500)
  if (clamped !== null) return clamped
  throw new BrowserPolicyError('INVALID_SNAPSHOT_LIMIT', 'Snapshot element limit must be positive.')
}

/** Too much is capped, but too little is a mistake: null. */
const clamp = (value: number, least: number, cap: number) =>
  Number.isFinite(value) && value >= least ? Math.min(Math.floor(value), cap) : null
