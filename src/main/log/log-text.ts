/** What a line of the log must never show, wherever the text came from. */
const SECRET_PATTERNS: readonly RegExp[] = [
  /\bsk-[\w-]{16,}/g,
  /\b(?:bearer|basic)\s+[\w.~+/-]{12,}=*/gi,
  /\beyJ[\w.-]{20,}/g,
  /\b[A-Za-z0-9+/]{48,}={0,2}\b/g,
]

export function redactLogText(text: string): string {
  return SECRET_PATTERNS.reduce((clean, pattern) => clean.replace(pattern, '<redacted>'), text)
}
