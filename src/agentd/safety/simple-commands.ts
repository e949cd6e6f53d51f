import { baseName, names } from '../../node/sandbox/programs.ts'
import { readTokens } from './command-tokens.ts'

/** One program that a command line starts. */
export interface SimpleCommand {
  /** As it was written: a name or a path. */
  program: string
  args: readonly string[]
  /** The files that the shell opens for it. */
  reads: readonly string[]
  writes: readonly string[]
  /** The program whose output it reads. */
  pipedFrom?: string | undefined
}

/**
 * The programs that a command line starts, as far as its words tell. A name that stands anywhere else, such as in a
 * pattern, a message or a path, starts nothing. What is hidden better than this can see is left to the sandbox.
 */
export function simpleCommands(commandLine: string): SimpleCommand[] {
  const commands: SimpleCommand[] = []
  let words: string[] = []
  let reads: string[] = []
  let writes: string[] = []
  let redirection = ''
  let pipedFrom: string | undefined

  const endCommand = (operator: string) => {
    redirection = ''
    if (words.length + reads.length + writes.length === 0) return
    const [program = '', ...args] = fromProgram(words)
    commands.push({ program, args, reads, writes, pipedFrom })
    if (SHELLS.has(baseName(program))) {
      // One by one, for there may be more than a call takes arguments.
      for (const command of simpleCommands(scriptOf(args))) commands.push(command)
    }
    pipedFrom = operator === '|' ? program : undefined
    words = []
    reads = []
    writes = []
  }

  for (const { text, isOperator } of readTokens(withoutCommentsAndHereDocuments(commandLine))) {
    if (isOperator && /[<>]/.test(text)) {
      redirection += text
    } else if (isOperator) {
      // In ">&" and ">|" the second sign belongs to the first.
      if (!redirection.endsWith('>') || !/^[&|]$/.test(text)) endCommand(text)
    } else if (redirection !== '') {
      // A number stands for an output that is open already, and after "<<" comes a text.
      if (redirection.includes('>') && !/^\d$/.test(text)) writes.push(text)
      if (redirection === '<') reads.push(text)
      redirection = ''
    } else if (FIND_EXECUTES.has(text) && baseName(words[0] ?? '') === 'find') {
      endCommand(text)
    } else {
      words.push(text)
    }
  }
  endCommand('')
  return commands
}

const SHELLS = names('sh bash zsh dash ksh')

/** What a shell is given to run after "-c". */
function scriptOf(args: readonly string[]): string {
  const at = args.findIndex(arg => /^-\w*c$/.test(arg))
  return at === -1 ? '' : (args[at + 1] ?? '')
}

const FIND_EXECUTES = names('-exec -execdir -ok -okdir')

/** What may stand before a program's name: words of the shell, and programs that start the one they are given. */
const STARTERS = names(`
  ! { if then elif else while until do time command exec eval builtin env xargs nohup nice timeout setsid`)

/** The words from the program on that is really started: "FOO=1 timeout 5 ls -l" starts ls. */
function fromProgram(words: readonly string[]): readonly string[] {
  let isStarted = false
  const at = words.findIndex(word => {
    const isStarter = STARTERS.has(baseName(word))
    isStarted ||= isStarter
    return !isStarter && !/^\w+=/.test(word) && !(isStarted && /^(-.*|\d+[smhd]?|\{\})$/s.test(word))
  })
  return at === -1 ? words : words.slice(at)
}

/**
 * Quoted texts are matched as well, since a "#" or "<<" in them begins nothing. A comment is matched up to the first
 * sign that could end a quotation or start a program.
 */
const COMMENT_OR_HERE_DOCUMENT =
  /'[^']*'|"(?:[^"\\]|\\.)*"|\\.|(?<![^\s;&|(]|\\.)#[^\n;&|(){}"`]*|<<<|<<-?[ \t]*(["']?)([\w.-]+)\1/gs

/** A comment starts nothing, and a here-document is the input of a program, whatever words they hold. */
function withoutCommentsAndHereDocuments(commandLine: string): string {
  if (!/#|<</.test(commandLine)) return commandLine
  const start = new RegExp(COMMENT_OR_HERE_DOCUMENT)
  let kept = ''
  let from = 0
  for (let found = start.exec(commandLine); found; found = start.exec(commandLine)) {
    const [text, , delimiter] = found
    // A "#" before such a sign may stand in a quotation: what follows is read, rather than hidden.
    const isComment = text.startsWith('#') && /^$|\n/.test(commandLine.charAt(start.lastIndex))
    if (!isComment && delimiter === undefined) continue
    kept += commandLine.slice(from, found.index)
    from = start.lastIndex
    if (delimiter === undefined) continue
    const end = new RegExp(`\\n\\t*${delimiter.replaceAll('.', '\\.')}(?=\\n|$)`, 'g')
    end.lastIndex = commandLine.indexOf('\n', from)
    if (end.lastIndex === -1) break
    kept += commandLine.slice(from, end.lastIndex)
    from = end.test(commandLine) ? end.lastIndex : commandLine.length
    start.lastIndex = from
  }
  return kept + commandLine.slice(from)
}
