import { BRAND } from '../brand.ts'

/** How long an action waits for the person's answer. */
export const HELD_EFFECT_TTL_MS = 7 * 24 * 60 * 60_000

/** What the model reads when an action waits for the person's answer. */
export const HELD_EFFECT_RESULT = `This action is waiting for the person to approve it in ${BRAND.name}. It has not run. Do not try it again in this turn and do not describe it as done — ${BRAND.name} brings this task back to it once the person answers.`

/** The text that brings a task back to an action the person has since approved. */
export const heldEffectApprovedPrompt = (summary: string): string =>
  `Your earlier request to ${summary} was approved. It has not run yet. Reissue exactly that action, unchanged, and carry on from there.`

export const heldEffectDeclinedPrompt = (summary: string): string =>
  `Your earlier request to ${summary} was declined. It did not run and must not be retried. Continue without it, and say what you need if you cannot.`
