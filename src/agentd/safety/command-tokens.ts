import { isAbsolute, resolve } from 'node:path'
import { homeFolder } from '../../node/home-folder.ts'

export interface Token {
  text: string
  /** Whether it means something to the shell: an operator, or the end of a line. Quoted, it would be a word. */
  isOperator: boolean
}

const OPERATORS = '|&;()<>\n'
const DOUBLED_OPERATORS: ReadonlySet<string> = new Set(['||', '&&', '>>'])

/**
 * Cuts a command line into words and operators, expanding nothing. It reads what the agent wrote well enough to
 * show it and to find its programs and paths; whether the line is harmless is decided by the stricter `readPlainWords`.
 */
export function readTokens(command: string): Token[] {
  const tokens: Token[] = []
  let token: string | undefined
  let quote = ''
  const endToken = () => {
    if (token !== undefined) tokens.push({ text: token, isOperator: false })
    token = undefined
  }
  for (let at = 0; at < command.length; at++) {
    const character = command.charAt(at)
    const next = command.charAt(at + 1)
    if (character === '\\' && quote !== "'" && next !== '') {
      // A line that ends in a backslash goes on in the next.
      if (next !== '\n') token = (token ?? '') + next
      at++
    } else if (quote !== '') {
      if (character === quote) quote = ''
      else token = (token ?? '') + character
    } else if (character === '"' || character === "'") {
      quote = character
      token ??= ''
    } else if (character === ' ' || character === '\t') {
      endToken()
    } else if (OPERATORS.includes(character)) {
      endToken()
      const doubled = DOUBLED_OPERATORS.has(character + next)
      tokens.push({ text: doubled ? character + next : character, isOperator: true })
      if (doubled) at++
    } else {
      token = (token ?? '') + character
    }
  }
  endToken()
  return tokens
}

/** The texts of a command line's tokens, without the ends of its lines. */
export const tokenizeCommand = (command: string): string[] =>
  readTokens(command)
    .filter(({ text, isOperator }) => !isOperator || text !== '\n')
    .map(({ text }) => text)

/** The tokens as they are shown, checked and fingerprinted: the home folder put in, paths absolute. */
export function normalizeArgv(tokens: readonly string[], cwd: string): string[] {
  return tokens.map(raw => {
    const token = raw.trim().replace(/^(["'])(.*)\1$/s, '$2')
    if (token === '~') return homeFolder()
    if (token.startsWith('~/')) return `${homeFolder()}/${token.slice(2)}`
    return looksLikePath(token) && !isAbsolute(token) ? resolve(cwd, token) : token
  })
}

const looksLikePath = (token: string): boolean => !token.startsWith('-') && token.includes('/')
