/*
 * Answers one request about the page and hands `respond` the promise, not the finished answer.
 * Reading and the snapshot first wait for the page to load, up to a limit, while the other kinds
 * take it as it stands. Reading and a probe for text share one source of text, but only reading
 * tidies and cuts it.
 */
import type { PageRequest, ProbeAnswer, ProbeCondition } from '../page-requests.ts'
import { renderedText } from './components.ts'
import { hasFocus, isVisible, locate } from './elements.ts'
import { interact } from './interact.ts'
import { isLoading, untilLoaded } from './loading.ts'
import { focusedElement, snapshot } from './snapshot.ts'
import { withAllDrawn } from './undrawn-parts.ts'

// Both come from the wrapper in `page-scripts.ts`.
declare const request: PageRequest
declare const respond: (answer: unknown) => void

/** The engine draws a PDF where no script can look. */
const IS_PDF = 'This is a PDF, which cannot be read here. Use web_fetch for its text, or take a screenshot.'

respond(answer(request))

async function answer(request: PageRequest): Promise<unknown> {
  switch (request.kind) {
    case 'read':
      await untilLoaded()
      return read(request.maxChars)
    case 'snapshot':
      await untilLoaded()
      return snapshot(request.limit)
    case 'focused':
      return focusedElement()
    case 'interact':
      return interact(request.interaction, request.target, request.value)
    case 'probe':
      return probe(request.condition)
  }
}

function textOfPage(): string {
  const { body } = document
  // A probe does not wait, so the body may not exist yet.
  return body ? withAllDrawn(body, () => renderedText(body)) : ''
}

function read(maxChars: number) {
  if (document.contentType === 'application/pdf') return { text: IS_PDF }
  const text = textOfPage()
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  // Text that fits still counts as truncated while the page loads: 400 characters under a limit of
  // 1000 give true then.
  return { text: text.slice(0, maxChars), truncated: text.length > maxChars || isLoading() }
}

function probe(condition: ProbeCondition): ProbeAnswer {
  if (condition.kind === 'text') return textOfPage().includes(condition.text)
  const element = locate(condition.target)
  if (element === 'missing') return false
  // Other refusals are passed on as strings, distinct from a plain no.
  if (typeof element === 'string') return element
  if (condition.state === 'focused') return hasFocus(element)
  return condition.state === 'attached' || isVisible(element)
}
