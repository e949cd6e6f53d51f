import { dirname } from 'node:path'
import { baseName, CURATED_PATH, names } from '../../node/sandbox/programs.ts'
import type { ActionKind } from '../../shared/daemon/thread-items.ts'
import { FIND_EXPRESSIONS, HARMLESS_OPTIONS, type HarmlessOptions } from './harmless-options.ts'
import { type PlainWord, readPlainWords } from './plain-words.ts'

const READ_PROGRAMS = names(`
  cat head tail bat file wc stat cksum md5 shasum sha256sum xxd od strings basename dirname realpath
  readlink diff cmp sort uniq cut column nl jq yq date echo printf true false which type uname whoami env`)
const SEARCH_PROGRAMS = names('rg grep egrep fgrep ag ack ripgrep fd')
const LIST_PROGRAMS = names('ls tree find du df pwd')
const WRITE_PROGRAMS = names(`
  touch mkdir rm rmdir mv cp tee dd chmod chown ln truncate install patch unzip tar gzip gunzip zip rsync
  sed awk perl`)

const withAction = (action: ActionKind, programs: ReadonlySet<string>) =>
  [...programs].map(name => [name, action] as const)

const PROGRAM_ACTIONS: ReadonlyMap<string, ActionKind> = new Map([
  ...withAction('read', READ_PROGRAMS),
  ...withAction('search', SEARCH_PROGRAMS),
  ...withAction('list', LIST_PROGRAMS),
  ...withAction('write', WRITE_PROGRAMS),
])
const GIT_READ_COMMANDS = names('status diff log show blame ls-files rev-parse describe shortlog')

const PROGRAM_FOLDERS: ReadonlySet<string> = new Set(CURATED_PATH.split(':'))

/** A longer command line is never classified as harmless. */
const LONGEST_HARMLESS_COMMAND = 10_000

/**
 * What a command line does. Whatever is not understood to the last word is "unknown", and so is a reading
 * program with an argument that makes it write a file or run another program.
 */
export function classifyShellCommand(command: string): ActionKind {
  if (command.length > LONGEST_HARMLESS_COMMAND || /\$\(|`|<</.test(command)) return 'unknown'
  const plain = readPlainWords(command)
  if (!plain) return 'unknown'
  const action = classifyAction(plain.words)
  // Only echo can take whatever a variable holds; elsewhere it may be an option, or a path that nobody judged.
  return plain.usesVariables && plain.words[0]?.text !== 'echo' ? 'unknown' : action
}

function classifyAction([program, ...args]: readonly PlainWord[]): ActionKind {
  if (!program) return 'unknown'
  // A program of the same name in the workspace is any program at all.
  if (program.text.includes('/') && !PROGRAM_FOLDERS.has(dirname(program.text))) return 'unknown'
  const name = baseName(program.text)
  if (name === 'git') return classifyGit(args)
  const action = PROGRAM_ACTIONS.get(name) ?? 'unknown'
  if (action === 'write' || action === 'unknown') return action
  if (!onlyReads(HARMLESS_OPTIONS[name === 'ripgrep' ? 'rg' : name], args)) return 'unknown'
  if (name === 'find' && !args.every(isFindExpression)) return 'unknown'
  return action === 'read' && args.some(({ text }) => text === 'tee') ? 'write' : action
}

function classifyGit([command, ...args]: readonly PlainWord[]): ActionKind {
  if (command?.text === 'grep') return onlyReads(HARMLESS_OPTIONS['git grep'], args) ? 'search' : 'unknown'
  const isReading = GIT_READ_COMMANDS.has(command?.text ?? '') && onlyReads(HARMLESS_OPTIONS.git, args)
  return isReading ? 'read' : 'unknown'
}

function isFindExpression({ text, isLoose }: PlainWord): boolean {
  if (isLoose) return false
  // Numbers may be negative, as in "-mtime -7"; "-newermt" is one of many that compare two times.
  return !text.startsWith('-') || FIND_EXPRESSIONS.has(text) || /^-(\d+\w?|newer[aBcm][aBcmt])$/.test(text)
}

/** An option whose value is a path that may leave the working folder. The path guard does not see option values. */
const LEADING_AWAY = /^(-\w+|--[\w-]+=)(~|\/.|\.\.(\/|$))|^-.*\/\.\.(\/|$)/

/**
 * Every word that starts with a dash is judged as an option, even after "--" or as another option's value, because
 * programs differ in what they take for an option.
 */
function onlyReads(harmless: HarmlessOptions | undefined, args: readonly PlainWord[]): boolean {
  if (args.some(({ text }) => LEADING_AWAY.test(text))) return false
  if (!harmless) return true
  if (args.some(({ isLoose }) => isLoose)) return false
  const isOption = (text: string) => text.startsWith('-') && text !== '-'
  if (!args.every(({ text }) => !isOption(text) || isHarmless(text, harmless))) return false
  const takesNext = (text = '') => /^-\w$/.test(text) && harmless.valued?.includes(text.charAt(1))
  const texts = args.map(({ text }) => text)
  const operands = texts.filter((text, at) => !isOption(text) && !takesNext(texts[at - 1]))
  return harmless.operands?.(operands) ?? true
}

function isHarmless(option: string, { flags, valued = '', long }: HarmlessOptions): boolean {
  if (option === '--') return true
  if (option.startsWith('--')) {
    const name = option.slice(2)
    return long !== undefined && (long.has(name) || long.has(name.replace(/=.*/s, '')))
  }
  for (const letter of option.slice(1)) {
    if (!flags.includes(letter)) return valued.includes(letter)
  }
  return true
}
