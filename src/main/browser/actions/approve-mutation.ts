import { hash } from 'node:crypto'
import type { BrowserTarget } from '../../../shared/browser.ts'
import { HELD_EFFECT_RESULT } from '../../../shared/tasks/held-effects.ts'
import { BrowserServiceError } from '../errors.ts'
import { focusedElementScript, parseRawElements } from '../page-scripts.ts'
import { browserOrigin } from '../policy.ts'
import type { Tab } from '../tab.ts'
import type { TaskBrowser } from '../task-browser.ts'
import { acrossNavigation } from './across-navigation.ts'
import type { BrowserMutation } from './action-kinds.ts'

export interface BrowserMutationRequest {
  taskId: string
  tabId: string
  actor: 'agent'
  /** As it was given to `perform`. */
  action: BrowserMutation
  /** The element, by a reference that outlasts the snapshot: an approval may come after the next one. */
  target: BrowserTarget
  origin: string | null
  /** The element in words, for the approval card. */
  targetSummary: string
  /** False for what orders, pays, sends, publishes or deletes. */
  allowTaskGrant: boolean
}

/**
 * Resolves to whether the person approved, to "hold" when their answer is put off, or to why it was refused without
 * their answer.
 */
export type AuthorizeMutation = (
  request: BrowserMutationRequest,
) => Promise<boolean | 'hold' | { refusal: string }>

/**
 * Throws unless the person approves this interaction of the agent, and the page is afterwards still the same. Returns the
 * interaction with its target, which a key may lack.
 */
export async function approveMutation(
  browser: TaskBrowser,
  action: BrowserMutation,
  authorize: AuthorizeMutation,
  assertActor: () => void,
): Promise<BrowserMutation> {
  const tab = browser.activeTab
  const target = action.target ?? (await focusedElement(browser, tab))
  const { revision } = tab
  const { url } = tab.page
  // Throws for a stale reference, so that nobody is asked about an element that is gone.
  const { description, consequential, number, signature, refusal } = tab.resolveTarget(target)
  // A key is for what has the focus, and that may be a frame in which somebody is writing.
  if (refusal && action.kind !== 'press')
    throw new BrowserServiceError('INTERACTION_FAILED', `Browser interaction failed: ${refusal}.`)
  const answer = await authorize({
    taskId: browser.taskId,
    tabId: tab.id,
    actor: 'agent',
    action,
    target: { ref: hash('sha256', JSON.stringify([revision, number, signature])) },
    origin: browserOrigin(url),
    targetSummary: description,
    allowTaskGrant: !isConsequential(action, consequential),
  })
  assertActor()
  if (answer === 'hold') throw new BrowserServiceError('MUTATION_APPROVAL_HELD', HELD_EFFECT_RESULT, 'held')
  if (answer !== true) {
    throw new BrowserServiceError(
      'MUTATION_APPROVAL_REQUIRED',
      answer
        ? answer.refusal
        : 'The person did not approve this interaction. A refusal is final — find another way or explain why there is not one.',
      'denied',
    )
  }
  if (browser.activeTab !== tab || tab.revision !== revision || tab.page.url !== url) {
    throw new BrowserServiceError(
      'MUTATION_TARGET_CHANGED',
      'The active browser page changed while the interaction was awaiting approval.',
      'denied',
    )
  }
  return { ...action, target }
}

function isConsequential(action: BrowserMutation, consequential: readonly string[]): boolean {
  if (action.kind !== 'press') return consequential.includes(action.kind)
  const { key, modifiers = [] } = action
  // From whichever field of a message, this sends it.
  if (key === 'Enter' && (modifiers.includes('control') || modifiers.includes('meta'))) return true
  return consequential.includes(/^\w$/.test(key) ? 'character' : key)
}

/** A key without a target is for what has the focus now, and not for what may have it once the person has answered. */
async function focusedElement({ references }: TaskBrowser, tab: Tab): Promise<{ ref: string }> {
  const answer = await acrossNavigation(tab, () => tab.page.run(focusedElementScript()))
  const [element] = parseRawElements([answer])
  if (!element)
    throw new BrowserServiceError('INTERACTION_FAILED', 'The page did not say what has the focus.')
  return { ref: references.add(tab.id, tab.revision, element) }
}
