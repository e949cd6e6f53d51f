/** Below many empty lines the rest of what is to be allowed would not be looked for. */
export const withoutGaps = (text: string): string =>
  withoutWideBlanks(text).replace(/\n(?:[^\S\n]*\n){2,}/g, '\n\n')

/** Some blanks, such as no-break spaces, fill line after line where they do not fit into one. */
export const withoutWideBlanks = (text: string): string => text.replace(/([^\S\n])[^\S\n]{99,}/g, '$1')
