/**
 * The logger's own safety net, applied to every text that it writes. It is blunter than `redact`, which callers use on
 * whole values and on texts that a person will read: here any long run of base64 counts as a secret.
 */
const SECRET_PATTERNS: readonly RegExp[] = [
  /\bsk-[\w-]{16,}/g,
  /\b(?:bearer|basic)\s+[\w.~+/-]{12,}=*/gi,
  /\beyJ[\w.-]{20,}/g,
]

const LONG_BASE64 = /\b[A-Za-z0-9+/]{48,}={0,2}\b/g

/** A long path can look like base64, but it is made of words: random text seldom has three small letters in a row. */
const isPath = (run: string): boolean =>
  run.includes('/') && run.replace(/[a-z]{3,}/g, '').length < run.length / 2

export function redactLogText(text: string): string {
  return SECRET_PATTERNS.reduce((clean, pattern) => clean.replace(pattern, '<redacted>'), text).replace(
    LONG_BASE64,
    run => (isPath(run) ? run : '<redacted>'),
  )
}
