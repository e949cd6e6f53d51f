import { BEGIN_PATCH } from './patch-grammar.ts'

const HEREDOC =
  /(?:^|[\n;&|])[^\S\n]*apply_patch[^\S\n]*<<-?[^\S\n]*(?<quote>['"]?)(?<delimiter>[A-Za-z_]\w*)\k<quote>[^\S\n]*\n/

/** The patch in a command line that hands one to a program named apply_patch, which exists only as our tool. */
export function interceptHeredocPatch(command: string): string | undefined {
  if (command.trim().startsWith(BEGIN_PATCH)) return command.trim()
  const heredoc = HEREDOC.exec(command)
  if (!heredoc) return undefined
  const lines = command.slice(heredoc.index + heredoc[0].length).split('\n')
  const end = lines.findIndex(line => line.trim() === heredoc.groups?.delimiter)
  const body = end === -1 ? lines.join('\n').replace(/\n$/, '') : lines.slice(0, end).join('\n').trimEnd()
  return body.trim() === '' ? undefined : body
}
