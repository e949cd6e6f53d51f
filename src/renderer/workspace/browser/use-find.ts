import { useRef, useState } from 'react'
import type { BrowserFindResult } from '../../../shared/browser.ts'
import { mutatePath } from '../../foundation/link/index.ts'

/** Find in page. The query outlives the bar; a search that fails leaves the count as it was. */
export function useFind(threadId: string, onClose: () => void) {
  const input = useRef<HTMLInputElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const [result, setResult] = useState<BrowserFindResult>()
  // Answers can overtake each other, and only that to the newest request counts.
  const newestRequest = useRef(0)

  function stop(): void {
    newestRequest.current++
    setResult(undefined)
    mutatePath('browser.findStop', { threadId }).catch(() => {}) // Without a page there is nothing to stop.
  }

  /** `findNext` is the web engine's word: true begins a new search, false moves within the current one. */
  async function runFind(text: string, options: { findNext: boolean; forward: boolean }): Promise<void> {
    if (!text.trim()) return stop()
    const request = ++newestRequest.current
    const found = await mutatePath('browser.find', { threadId, query: text, ...options }).catch(
      () => undefined,
    )
    if (found && request === newestRequest.current) setResult(found)
  }

  return {
    input,
    isOpen,
    query,
    result,
    open(): void {
      setOpen(true)
      input.current?.select()
    },
    type(text: string): void {
      setQuery(text)
      runFind(text, { findNext: true, forward: true })
    },
    step: ({ forward }: { forward: boolean }) => runFind(query, { findNext: false, forward }),
    closeFind(): void {
      setOpen(false)
      stop()
      onClose()
    },
  }
}

export type Find = ReturnType<typeof useFind>
