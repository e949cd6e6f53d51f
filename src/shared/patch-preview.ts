/** Ends a changed line of a patch's preview that would otherwise read like the header of a file. */
export const CHANGED_LINE_MARK = ' ⟨changed line⟩'

/**
 * How many files a patch deletes, by its preview. A header that a hunk follows is that of a changed file, whose own name
 * ends so.
 */
export const countDeletedFiles = (preview: string): number =>
  preview.match(/^--- .* \(deleted\)$(?!\n@@)/gm)?.length ?? 0

/** A removed line that began with "-- " starts like a header too, so its ending and the next line decide. */
export function isFileHeader(line: string, nextLine = ''): boolean {
  if (line.endsWith(CHANGED_LINE_MARK)) return false
  if (!line.startsWith('--- ')) return /^(?:\+\+\+|diff|index) /.test(line)
  return / \(deleted\)$| -> /.test(line) || /^(?:@@|\+\+\+ )/.test(nextLine)
}
