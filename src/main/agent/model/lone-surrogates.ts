/**
 * Replaces lone surrogates in a JSON text. Cutting a long text can halve an emoji; the provider rejects a request
 * that holds such a half, and it would stay in the task's history for good. `JSON.stringify` writes exactly these
 * as \ud… escapes.
 */
export function replaceLoneSurrogates(json: string): string {
  if (!json.includes('\\ud')) return json
  // Every escape is looked at, so that a backslash that is itself escaped begins none.
  return json.replace(/\\(?:(ud[89a-f][0-9a-f]{2})|.)/g, (escaped, half) => (half ? '\\ufffd' : escaped))
}
