/** What stays in the field once a message is accepted: whatever the person typed while it was on its way. */
export function withoutSubmitted(text: string, submitted: string): string {
  const rest = text.replace(submitted, '')
  return rest === text && submitted ? text : rest.trimStart()
}

export const withTranscript = (text: string, transcript: string): string =>
  /\S$/.test(text) ? `${text} ${transcript}` : text + transcript

/** What follows the slash that asks for the starters; none for any other text. */
export const slashQuery = (text: string): string | undefined =>
  text.startsWith('/') && !text.includes('\n') ? text.slice(1).toLowerCase() : undefined

/** Puts a prompt in front, unless it stands there. A starter is to be written on; any other is a line of its own. */
export function withPrompt(text: string, prompt: string): string {
  if (!text.trim()) return prompt
  const lead = prompt.endsWith(' ') ? prompt : `${prompt}\n`
  return `${text}\n`.startsWith(lead) ? text : lead + text
}
