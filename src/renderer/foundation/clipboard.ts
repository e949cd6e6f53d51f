import { useState } from 'react'
import { getBridge } from './link/index.ts'

/** How long a confirmation such as "Copied" or "Saved" stays, in milliseconds. */
export const DURATION = { copyFeedback: 1200 } as const

async function writeClipboardText(text: string): Promise<void> {
  const clipboard = getBridge()?.clipboard ?? navigator.clipboard
  if (!clipboard) throw new Error('Clipboard access is unavailable.')
  await clipboard.writeText(text)
}

/** The state of a copy button. A failure shows only in that the button keeps its idle label. */
export function useCopy(): [copied: boolean, copy: (text: string) => void] {
  const [copied, setCopied] = useState(false)
  function copy(text: string): void {
    writeClipboardText(text).then(
      () => {
        setCopied(true)
        setTimeout(() => setCopied(false), DURATION.copyFeedback)
      },
      () => setCopied(false),
    )
  }
  return [copied, copy]
}
