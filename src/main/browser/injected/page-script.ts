// biome-ignore-all lint/performance/useDomNodeTextContent: the agent is to read what a person sees
import type { PageRequest, ProbeAnswer, ProbeCondition } from '../page-requests.ts'
import { isVisible, locate } from './elements.ts'
import { interact } from './interact.ts'
import { snapshot } from './snapshot.ts'

// Both come from the wrapper in `page-scripts.ts`.
declare const request: PageRequest
declare const respond: (answer: unknown) => void

respond(answer(request))

function answer(request: PageRequest): unknown {
  switch (request.kind) {
    case 'read':
      return read(request.maxChars)
    case 'snapshot':
      return snapshot(request.limit)
    case 'interact':
      return interact(request.interaction, request.target, request.value)
    case 'probe':
      return probe(request.condition)
  }
}

function read(maxChars: number) {
  const text = (document.body?.innerText ?? '').replace(/\n{3,}/g, '\n\n').trim()
  return { text: text.slice(0, maxChars), truncated: text.length > maxChars }
}

function probe(condition: ProbeCondition): ProbeAnswer {
  if (condition.kind === 'text') return document.body?.innerText.includes(condition.text) ?? false
  const element = locate(condition.target)
  if (element === 'missing') return false
  if (typeof element === 'string') return element
  return condition.state === 'attached' || isVisible(element)
}
