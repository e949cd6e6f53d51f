/**
 * Long texts are cut after so many code units, which can halve an emoji. The provider reads no request that holds a
 * half, and a task would keep it for good. JSON writes halves as escapes, and nothing else in this form.
 */
export function replaceHalfCharacters(json: string): string {
  if (!json.includes('\\ud')) return json
  // Every escape is looked at, so that a backslash that is itself escaped begins none.
  return json.replace(/\\(?:(ud[89a-f][0-9a-f]{2})|.)/g, (escaped, half) => (half ? '\\ufffd' : escaped))
}
