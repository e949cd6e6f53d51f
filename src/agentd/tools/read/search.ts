import { closeSync } from 'node:fs'
import * as z from 'zod'
import { type PathGuard, readOpened } from '../../../node/path-guard/path-guard.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { ToolResult } from '../../contracts.ts'
import type { ToolContext } from '../../safety/tool-context.ts'
import { globToRegExp } from './glob.ts'
import { filesThatMatch, MAX_SEARCH_FILE_BYTES } from './matching-files.ts'
import { MatchingTimeError, matchingTime } from './matching-time.ts'
import { PassedOver } from './passed-over.ts'
import { denialText, failure } from './read-refusals.ts'

const DEFAULT_SEARCH_MAX_RESULTS = 100

/** Context repeats lines; the model reads no more than 1 MiB a turn. */
const MAX_HITS_LENGTH = 2 * 1024 * 1024

/** A bundled script is one line of a megabyte, which would leave the model no room for the other hits. */
const MAX_LINE_LENGTH = 2000
/** What is shown of such a line begins this long before the match. */
const LEAD_LENGTH = 500

export const SearchArgs = z.strictObject({
  pattern: z.string().min(1),
  path: z.string().optional(),
  glob: z.string().optional(),
  case_insensitive: z.boolean().optional(),
  context_lines: z.int().min(0).max(10).optional(),
  max_results: z.int().min(1).max(500).optional(),
})
export type SearchArgs = z.infer<typeof SearchArgs>

export async function searchTool(args: SearchArgs, { cwd, guard, policy }: ToolContext): Promise<ToolResult> {
  let pattern: RegExp
  try {
    // With "m" a "$" also matches before the carriage return that ends each line of a Windows file.
    pattern = new RegExp(args.pattern, args.case_insensitive ? 'im' : 'm')
  } catch (error) {
    const text = `That is not a valid regular expression: ${errMessage(error)}`
    return { success: false, text, paths: [] }
  }
  const target = args.path || cwd
  const verdict = await guard.validate(target, cwd, 'read')
  if (!verdict.ok) return { success: false, text: denialText(verdict.reason, verdict.path), paths: [target] }

  const hits = new Hits(pattern, args.context_lines ?? 0, args.max_results ?? DEFAULT_SEARCH_MAX_RESULTS)
  const glob = args.glob ? globToRegExp(args.glob.normalize()) : undefined
  const inTime = matchingTime()
  const passedOver = new PassedOver()
  const { systemFolders } = policy
  const search = { pattern, glob, guard, systemFolders, inTime, passedOver }
  try {
    for await (const path of filesThatMatch(verdict.path, search)) {
      const lines = await readLines(path, guard)
      inTime(() => hits.collect(path, lines))
      if (hits.isFull) break
    }
  } catch (error) {
    if (!(error instanceof MatchingTimeError)) return failure(error, target)
    const text = `${error.message} Simplify it, or narrow the search down with path or glob.`
    return { success: false, text, paths: [] }
  }
  const found = hits.text || `No match for /${args.pattern}/ under ${verdict.path}.`
  // A search that stopped at its matches says so, and did not come to the rest.
  const notes = hits.isFull ? [] : passedOver.notes
  return { success: true, text: [found, ...notes].join('\n'), paths: hits.paths }
}

/** The file was found by its bare path; what is shown of it comes through the guard, with all its checks. */
async function readLines(path: string, guard: PathGuard): Promise<string[]> {
  try {
    const { handle, size } = await guard.openRead(path, '')
    try {
      return size > MAX_SEARCH_FILE_BYTES
        ? []
        : new TextDecoder().decode(await readOpened(handle)).split('\n')
    } finally {
      closeSync(handle)
    }
  } catch {
    // Gone, or exchanged for something else since it was found.
    return []
  }
}

class Hits {
  readonly paths: string[] = []
  readonly #pattern: RegExp
  readonly #context: number
  readonly #most: number
  readonly #texts: string[] = []
  #length = 0

  constructor(pattern: RegExp, context: number, most: number) {
    this.#pattern = pattern
    this.#context = context
    this.#most = most
  }

  get isFull(): boolean {
    return this.#texts.length === this.#most || this.#length > MAX_HITS_LENGTH
  }

  get text(): string {
    const note = this.isFull ? [`… stopped at ${this.#texts.length} matches`] : []
    return [...this.#texts, ...note].join('\n')
  }

  collect(path: string, lines: readonly string[]): void {
    for (const [at, line] of lines.entries()) {
      if (this.isFull) return
      if (!this.#pattern.test(line)) continue
      const text = this.#withContext(path, lines, at)
      this.#texts.push(text)
      this.#length += text.length
      if (this.paths.at(-1) !== path) this.paths.push(path)
    }
  }

  #withContext(path: string, lines: readonly string[], at: number): string {
    const first = Math.max(0, at - this.#context)
    return lines
      .slice(first, at + this.#context + 1)
      .map((line, offset) => {
        const marker = first + offset === at ? ':' : '-'
        return `${path}${marker}${first + offset + 1}${marker}${this.#excerpt(line)}`
      })
      .join('\n')
  }

  #excerpt(line: string): string {
    if (line.length <= MAX_LINE_LENGTH) return line
    const start = Math.max(0, line.search(this.#pattern) - LEAD_LENGTH)
    const end = start + MAX_LINE_LENGTH
    return `${start > 0 ? '…' : ''}${line.slice(start, end)}${end < line.length ? '…' : ''}`
  }
}
