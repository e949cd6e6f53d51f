import type { ArtifactFormat } from '../../../shared/tasks/message-parts.ts'

export const canHavePages = (format: ArtifactFormat): boolean =>
  format === 'docx' || format === 'pptx' || format === 'xlsx'

export const pageWord = (format: ArtifactFormat): string => (format === 'pptx' ? 'Slide' : 'Page')

/** Where the reader is among the pages that are drawn; else how many were recorded when the file was made. */
export function pageLabel(
  format: ArtifactFormat,
  pages: { drawn: number; recorded: number; visible: number },
) {
  const count = pages.drawn || pages.recorded
  if (count <= 1) return undefined
  const word = pageWord(format)
  return pages.drawn
    ? `${word} ${Math.min(pages.visible, count)} of ${count}`
    : `${count} ${word.toLowerCase()}s`
}

const STEPS: Record<string, number> = {
  PageDown: 1,
  ArrowRight: 1,
  ArrowDown: 1,
  PageUp: -1,
  ArrowLeft: -1,
  ArrowUp: -1,
}

/** The page that a key leads to; none for a key that is left to scroll as usual. */
export function pageForKey(key: string, withCommand: boolean, current: number, count: number) {
  const step = STEPS[key]
  if (!step) return undefined
  if (withCommand) return step > 0 ? count : 1
  if (key === 'ArrowUp' || key === 'ArrowDown') return undefined
  return Math.min(count, Math.max(1, current + step))
}
