import type { ThreadState } from '../contracts.ts'
import { renderAdditionalContext } from '../model/context-blocks.ts'
import { lastSummary } from '../model/history-repair.ts'
import { historyForModel } from './history-for-model.ts'

const NO_FACTS =
  'There are no remembered facts at present. Any that you were given earlier in this task are forgotten: do not use them.'

/**
 * What the model has yet to be told of the remembered facts, which the host sends with each request; undefined if it is
 * up to date. Nobody knows whether the provider's summary of earlier turns holds them. So after one they are told again,
 * and if the last is forgotten, that is told too, even if only turns before the summary held any.
 */
export function untoldFacts(state: ThreadState, facts: unknown): string | undefined {
  if (typeof facts !== 'string') return undefined
  const due = facts || NO_FACTS
  const history = historyForModel(state)
  const told = history
    .slice(facts ? lastSummary(history) + 1 : 0)
    .flatMap(({ role, content }) => (role === 'user' ? content : []))
    .findLast(({ text }) => typeof text === 'string' && text.startsWith('<app-context name="memories">'))
  const isTold = told ? told.text === renderAdditionalContext({ memories: due })[0] : !facts
  return isTold ? undefined : due
}
