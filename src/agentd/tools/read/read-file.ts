import { isUtf8 } from 'node:buffer'
import { closeSync } from 'node:fs'
import * as z from 'zod'
import { readOpened } from '../../../node/path-guard/path-guard.ts'
import type { ToolResult } from '../../contracts.ts'
import type { ToolContext } from '../../safety/tool-context.ts'
import { failure } from './read-refusals.ts'

const MAX_READ_BYTES = 1_500_000

export const ReadFileArgs = z.strictObject({
  path: z.string().min(1),
  /** The first line, counted from 1. */
  offset: z.int().min(1).optional(),
  limit: z.int().min(1).max(5000).optional(),
})
export type ReadFileArgs = z.infer<typeof ReadFileArgs>

export async function readFileTool(args: ReadFileArgs, { cwd, guard }: ToolContext): Promise<ToolResult> {
  try {
    const { handle, path, size } = await guard.openRead(args.path, cwd)
    try {
      if (size > MAX_READ_BYTES) {
        const text = `${path} is ${size} bytes, which is too large to read in one go. Narrow it down with search or, above 4 MB, with a command.`
        return { success: false, text, paths: [path] }
      }
      const bytes = await readOpened(handle)
      if (bytes.includes(0)) {
        const text =
          'That is not a text file. Take its words out with a command, or ask the person to attach it to the task.'
        return { success: false, text, paths: [path] }
      }
      const { text, note } = decoded(bytes)
      return { success: true, text: `${path}${note}\n${numbered(text.split('\n'), args)}`, paths: [path] }
    } finally {
      closeSync(handle)
    }
  } catch (error) {
    return failure(error, args.path)
  }
}

/**
 * Banks and spreadsheet programs still write Windows-1252, whose letters beyond ASCII are not valid UTF-8. A file that
 * also has valid ones is damaged UTF-8, and is read as UTF-8. The agent is told of Windows-1252: patches refuse such a
 * file, commands find no umlaut in it, and the program that it is for would garble those of a new one in UTF-8.
 */
function decoded(bytes: Buffer): { text: string; note: string } {
  const text = bytes.toString()
  if (isUtf8(bytes) || /[^\0-\x7f\ufffd]/.test(text)) return { text, note: '' }
  // Without "stream" Node reads Latin-1, which has no euro sign.
  const decoder = new TextDecoder('windows-1252')
  return { text: decoder.decode(bytes, { stream: true }), note: ' (read as Windows-1252)' }
}

function numbered(lines: string[], { offset = 1, limit = lines.length }: ReadFileArgs): string {
  const first = offset - 1
  const shown = lines.slice(first, first + limit).map((line, at) => `${offset + at}\t${line}`)
  const rest = lines.length - first - shown.length
  return shown.join('\n') + (rest > 0 ? `\n… ${rest} more lines` : '')
}
