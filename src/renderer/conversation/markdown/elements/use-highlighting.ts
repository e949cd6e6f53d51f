import { startTransition, useEffect, useMemo, useState } from 'react'
import type * as Highlight from './highlight.ts'

let loaded: typeof Highlight | undefined

/** The grammars are large, so they are loaded when the first code is shown; until then it has no colours. */
export function useHighlighting(
  language: string,
  text: string,
  enabled: boolean,
): Highlight.Token[][] | undefined {
  const [highlight, setHighlight] = useState(loaded)

  useEffect(() => {
    if (highlight) return
    import('./highlight.ts').then(
      module => {
        loaded = module
        startTransition(() => setHighlight(module))
      },
      () => {}, // Code without colours is still the code.
    )
  }, [highlight])

  return useMemo(
    () => (enabled ? highlight?.highlightLines(language, text) : undefined),
    [highlight, language, text, enabled],
  )
}
