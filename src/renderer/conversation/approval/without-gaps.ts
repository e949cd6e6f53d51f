/** Below many empty lines the rest of what is to be allowed would not be looked for. */
export const withoutGaps = (text: string): string =>
  withoutWideBlanks(text).replace(/\n(?:[^\S\n]*\n){2,}/g, '\n\n')

/**
 * Some blanks, such as no-break spaces, fill line after line where they do not fit into one. So do the marks that stand
 * for invisible characters, of which one is left to tell that there are some.
 */
export const withoutWideBlanks = (text: string): string =>
  text.replace(/(?:[^\S\n]|⟨U\+[\dA-F]+⟩)+/g, run =>
    run.length < 100 ? run : (/⟨.*?⟩/.exec(run)?.[0] ?? run.charAt(0)),
  )
