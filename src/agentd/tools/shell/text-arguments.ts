import { baseName, names } from '../../../node/sandbox/programs.ts'
import type { SimpleCommand } from '../../safety/simple-commands.ts'

/** The arguments of a command that can be paths. What its program takes for a pattern, a script or a text is none. */
export function withoutTexts({ program, args }: SimpleCommand): string[] {
  const texts = new Set(textsAt(baseName(program), args))
  return args.filter((arg, at) => !arg.startsWith('-') && !texts.has(at))
}

/** Their arguments are texts, unless the shell puts the names of files in their place. */
const TEXT_PROGRAMS = names('basename dirname echo printf tr')

/** Programs with the option before a script that they run. */
const SCRIPT_OPTIONS: ReadonlyMap<string, RegExp> = new Map([
  ...['sh', 'bash', 'zsh', 'dash', 'ksh', 'python', 'python3'].map(name => [name, /^-\w*c$/] as const),
  ...['node', 'perl', 'ruby'].map(name => [name, /^-\w*e$/] as const),
])

/** Programs with the option before what separates their columns. Only in front can it not be another option's value. */
const SEPARATOR_OPTIONS: ReadonlyMap<string, string> = new Map([
  ['column', '-s'],
  ['cut', '-d'],
  ['paste', '-d'],
  ['sort', '-t'],
])

/** The option before a message, of those of git's commands that take one. */
const MESSAGE_OPTION = /^(-\w*m|--message)$/
const WITH_MESSAGE = names('commit merge notes stash tag')

function textsAt(program: string, args: readonly string[]): number[] {
  const all = [...args.keys()]
  const after = (option: RegExp) => all.filter(at => option.test(args[at - 1] ?? ''))
  if (TEXT_PROGRAMS.has(program)) return all.filter(at => !/[*?[]/.test(args[at] ?? ''))
  const scriptOption = SCRIPT_OPTIONS.get(program)
  if (scriptOption) return after(scriptOption)
  if (args.length > 0 && args[0] === SEPARATOR_OPTIONS.get(program)) return [1]
  if (program === 'git') {
    const [command = ''] = args
    if (command === 'grep') return textsAt('grep', args.slice(1)).map(at => at + 1)
    // An option may stand before the command, as in "git -C app commit". Then the person is asked in any case.
    return WITH_MESSAGE.has(command) || command.startsWith('-') ? after(MESSAGE_OPTION) : []
  }
  // On a Mac this option takes the ending for a copy of the file, and mostly an empty one.
  const isMacSed = program === 'sed' && args[args.indexOf('-i') + 1] === ''
  const valued = PATTERN_PROGRAMS.get(isMacSed ? 'sed -i' : program)
  return valued ? textsOfSearch(args, valued) : []
}

/** The options that take the next word, of a program that searches or edits by a pattern. */
const valuedOptions = (others: string) => names(`-e -f --file ${others}`)

const GREP = valuedOptions(`
  --regexp -A -B -C -D -d -m --after-context --before-context --devices --directories --exclude --exclude-dir
  --exclude-from --group-separator --include --label --max-count`)

/** Programs whose first operand is a pattern or a script. */
const PATTERN_PROGRAMS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['grep', GREP],
  ['egrep', GREP],
  ['fgrep', GREP],
  [
    'rg',
    valuedOptions(`
      --regexp -A -B -C -E -M -T -d -g -j -m -r -t --after-context --before-context --color --context --encoding --engine
      --glob --iglob --max-columns --max-count --max-depth --max-filesize --replace --sort --sortr --threads --type
      --type-not`),
  ],
  ['awk', valuedOptions('--source -F -i -v --assign --field-separator')],
  ['sed', valuedOptions('--expression -l --line-length')],
  ['sed -i', valuedOptions('--expression -i -l --line-length')],
])

/** The value of these is a text. */
const TEXT_OPTIONS = names(`
  -e --regexp --expression --source -F --field-separator -g --glob --iglob --include --exclude --exclude-dir
  -r --replace`)

/** With one of these, wherever it stands, the first operand is a path like the others. */
const INSTEAD_OF_OPERAND = names('-e -f --regexp --expression --source --file --files')

/** Where the patterns and other texts are; when in doubt, nowhere, for then every operand is judged as a path. */
function textsOfSearch(args: readonly string[], valued: ReadonlySet<string>): number[] {
  const texts: number[] = []
  let firstOperand: number | undefined
  let isGiven = false
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? ''
    if (arg === '--') {
      firstOperand ??= at + 1
      break
    }
    if (!/^-./.test(arg)) {
      firstOperand ??= at
      continue
    }
    const { name, takesNext } = readOption(arg, valued)
    isGiven ||= INSTEAD_OF_OPERAND.has(name)
    // Versions of a program differ in whether this would be the value or another option.
    if (takesNext && args[at + 1]?.startsWith('-')) return []
    if (takesNext) at++
    if (takesNext && TEXT_OPTIONS.has(name)) texts.push(at)
  }
  return isGiven || firstOperand === undefined ? texts : [firstOperand, ...texts]
}

/** Of several short options in one word, only the one with a value counts: "-nA" is "-A", and takes the next word. */
function readOption(word: string, valued: ReadonlySet<string>): { name: string; takesNext: boolean } {
  if (word.startsWith('--')) {
    const [typed = ''] = word.split('=', 1)
    // Programs take a long option by its first letters as well.
    const name = valued.has(typed) ? typed : ([...valued].find(option => option.startsWith(typed)) ?? typed)
    return { name, takesNext: valued.has(name) && !word.includes('=') }
  }
  const at = [...word].findIndex((letter, index) => index > 0 && valued.has(`-${letter}`))
  return { name: `-${word.charAt(at)}`, takesNext: at === word.length - 1 }
}
