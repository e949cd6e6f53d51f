/** One word of a command line as its program will get it. */
export interface PlainWord {
  text: string
  /** The shell may make several words of it, or one that begins with a dash. */
  isLoose: boolean
}

export interface PlainCommand {
  words: PlainWord[]
  /** Whether the value of a variable is put in somewhere. */
  usesVariables: boolean
}

/** One stretch of a word: single-quoted, double-quoted, an escaped character, a variable, or bare text. */
const STRETCH = new RegExp(
  [
    /'(?<single>[^']*)'/,
    // A dollar sign is only itself where nothing after it could be expanded, as at the end of a pattern.
    /"(?<double>(?:[^"\\$`]|\\.|\$[A-Za-z_]|\$(?![\w{([*@#?$!-]))*)"/,
    /\\(?<escaped>.)/,
    /(?<variable>\$[A-Za-z_]\w*)/,
    // Braces without a comma or dots in them are text, as in HEAD@{1}.
    /(?<bare>(?:[^\s'"\\$`|&;()<>{}]|\{\w*\}|\$(?![\w{(['"*@#?$!-]))+)/,
  ]
    .map(stretch => stretch.source)
    .join('|'),
  'uy',
)

const EXPANDED_IN_QUOTES = /^(?:[^\\$]|\\.|\$(?![A-Za-z_]))*\$[A-Za-z_]/

const BLANKS = /[ \t]+/y

/** No shell reads a line with these as it looks. Line feeds, too: they begin another command. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for
const CONTROL_CHARACTERS = /[\0-\x08\x0a-\x1f\x7f]/

/**
 * Reads a command line of one simple command whose words are known before it runs; anything else is undefined.
 * What it accepts means the same to bash and to every shell that is /bin/sh somewhere.
 */
export function readPlainWords(command: string): PlainCommand | undefined {
  if (CONTROL_CHARACTERS.test(command)) return undefined
  const words: PlainWord[] = []
  let usesVariables = false
  let at = skipBlanks(command, 0)
  while (at < command.length) {
    const word = { text: '', isLoose: false }
    const start = at
    while (at < command.length && !' \t'.includes(command.charAt(at))) {
      STRETCH.lastIndex = at
      const groups = STRETCH.exec(command)?.groups
      if (!groups) return undefined
      if (groups.variable || EXPANDED_IN_QUOTES.test(groups.double ?? '')) usesVariables = true
      if (groups.bare && isLoose(groups.bare, word.text === '')) word.isLoose = true
      word.text += textOf(groups)
      at = STRETCH.lastIndex
    }
    // "~name" and "~+" stand for folders that only the shell knows.
    if (/^~[^/\s]/.test(command.slice(start, start + 2))) return undefined
    words.push(word)
    at = skipBlanks(command, at)
  }
  return { words, usesVariables }
}

function textOf({ single, double, escaped, variable, bare }: Record<string, string | undefined>): string {
  // Between double quotes the shell keeps a backslash that has nothing to escape.
  return single ?? double?.replace(/\\([$`"\\])/g, '$1') ?? escaped ?? variable ?? bare ?? ''
}

/**
 * A pattern at the start of a word also finds a file that is named like an option. And some shells take the
 * bytes 0x85 and 0xa0, which many letters contain, for blanks.
 */
function isLoose(bare: string, isFirst: boolean): boolean {
  if (isFirst && /^[*?[]/.test(bare)) return true
  return /[^\0-\x7f]/.test(bare) && Buffer.from(bare).some(byte => byte === 0x85 || byte === 0xa0)
}

function skipBlanks(text: string, at: number): number {
  BLANKS.lastIndex = at
  return BLANKS.test(text) ? BLANKS.lastIndex : at
}
