/** Readers for the arguments that the model wrote. Their failures are sentences for the model. */

export type ToolArguments = Record<string, unknown>

/** Anything that has no members reads as an empty record. */
export const objectValue = (value: unknown): ToolArguments =>
  typeof value === 'object' && value !== null ? (value as ToolArguments) : {}

/** Trimmed, and not blank. */
export function requiredString(args: ToolArguments, key: string, max: number): string {
  const text = optionalRawString(args, key)
  if (text === undefined || text.length > max) throw new Error(`${key} is missing or too long.`)
  return text
}

/** May be left out, but when it is there it has to be as good as a required one. */
export const optionalString = (args: ToolArguments, key: string, max: number): string | undefined =>
  args[key] === undefined ? undefined : requiredString(args, key, max)

/** Trimmed. Never fails: what is blank or no text counts as left out. */
export function optionalRawString(args: ToolArguments, key: string): string | undefined {
  const value = args[key]
  return (typeof value === 'string' && value.trim()) || undefined
}

/** What is typed into a page: it keeps its white space and may be empty. */
export function requiredBrowserValue(args: ToolArguments, key: string, max: number): string {
  const value = args[key]
  if (typeof value !== 'string' || value.length > max || value.includes('\0'))
    throw new Error(`${key} is missing, unsafe, or too long.`)
  return value
}
