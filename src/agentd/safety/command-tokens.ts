import { isAbsolute, resolve } from 'node:path'
import { homeFolder } from '../../node/home-folder.ts'

const OPERATORS = '|&;()<>'
const DOUBLED_OPERATORS: ReadonlySet<string> = new Set(['||', '&&', '>>'])

/**
 * Cuts a command line into words and operators, expanding nothing. It reads what the agent wrote well enough to
 * show it and to find its paths; whether the line is harmless is decided by the stricter `readPlainWords`.
 */
export function tokenizeCommand(command: string): string[] {
  const tokens: string[] = []
  let token: string | undefined
  let quote = ''
  const endToken = () => {
    if (token !== undefined) tokens.push(token)
    token = undefined
  }
  for (let at = 0; at < command.length; at++) {
    const character = command.charAt(at)
    const next = command.charAt(at + 1)
    if (character === '\\' && quote !== "'" && next !== '') {
      token = (token ?? '') + next
      at++
    } else if (quote !== '') {
      if (character === quote) quote = ''
      else token = (token ?? '') + character
    } else if (character === '"' || character === "'") {
      quote = character
      token ??= ''
    } else if (character === ' ' || character === '\t' || character === '\n') {
      endToken()
    } else if (OPERATORS.includes(character)) {
      endToken()
      const doubled = DOUBLED_OPERATORS.has(character + next)
      tokens.push(doubled ? character + next : character)
      if (doubled) at++
    } else {
      token = (token ?? '') + character
    }
  }
  endToken()
  return tokens
}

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
