import * as z from 'zod'
import type { HostLink } from '../contracts.ts'
import { type GuardianFacts, renderFacts } from './guardian-facts.ts'

export interface GuardianVerdict {
  risk: 'low' | 'medium' | 'high'
  outcome: 'allow' | 'ask' | 'deny'
  rationale: string
  /** The same action was judged before in this thread. */
  cached: boolean
}

const GuardianOutputSchema = z.strictObject({
  riskLevel: z.enum(['low', 'medium', 'high']),
  rationale: z.string().min(1).max(400),
  outcome: z.enum(['allow', 'ask', 'deny']),
})
type GuardianOutput = z.infer<typeof GuardianOutputSchema>

const FAIL_CLOSED: GuardianVerdict = {
  risk: 'high',
  outcome: 'ask',
  rationale: 'the automatic risk check did not produce a usable answer, so a person is being asked',
  cached: false,
}

/** Asks the small model; returns its text. */
export type AskGuardian = (
  question: { threadId: string; turnId: string; facts: string },
  signal?: AbortSignal,
) => Promise<string>

export interface GuardianServices {
  ask: AskGuardian
  notify: HostLink['notify']
  /** Off until the main process has declared that it can serve it. */
  isEnabled(): boolean
}

/**
 * Judges whether an action may run without the person. It never fails: without a usable answer, the person is asked.
 */
export class GuardianClient {
  readonly #services: GuardianServices
  /** Per thread, by fingerprint. */
  readonly #answers = new Map<string, Map<string, GuardianOutput>>()

  constructor(services: GuardianServices) {
    this.#services = services
  }

  clearThread(threadId: string): void {
    this.#answers.delete(threadId)
  }

  async assess(
    threadId: string,
    turnId: string,
    facts: GuardianFacts,
    options: { attended: boolean; signal?: AbortSignal },
  ): Promise<GuardianVerdict> {
    const verdict = await this.#judge(threadId, turnId, facts, options)
    const action = [facts.tool, ...facts.argvTokens].join(' ').trim()
    this.#services.notify('guardian/assessed', { action, ...verdict })
    return verdict
  }

  async #judge(
    threadId: string,
    turnId: string,
    facts: GuardianFacts,
    { attended, signal }: { attended: boolean; signal?: AbortSignal },
  ): Promise<GuardianVerdict> {
    // Content that the agent has read can steer the facts, so the guardian allows nothing in an unattended task.
    if (!attended) {
      return { ...FAIL_CLOSED, rationale: 'nobody is watching this run, so nothing is auto-approved' }
    }
    if (!this.#services.isEnabled()) {
      return { ...FAIL_CLOSED, rationale: 'the automatic risk check is switched off for this run' }
    }
    const answers = this.#answers.get(threadId) ?? new Map<string, GuardianOutput>()
    const known = answers.get(facts.fingerprint)
    if (known) return verdictOf(known, true)
    try {
      const text = await this.#services.ask({ threadId, turnId, facts: renderFacts(facts) }, signal)
      const answer = GuardianOutputSchema.parse(extractJson(text))
      this.#answers.set(threadId, answers.set(facts.fingerprint, answer))
      return verdictOf(answer, false)
    } catch {
      // Whatever went wrong, a person decides.
      return FAIL_CLOSED
    }
  }
}

const verdictOf = ({ riskLevel, outcome, rationale }: GuardianOutput, cached: boolean): GuardianVerdict => ({
  risk: riskLevel,
  outcome,
  rationale,
  cached,
})

/** The object in an answer that is nothing else, or that the model put into a code block. */
function extractJson(text: string): unknown {
  const trimmed = text.trim()
  if (trimmed.startsWith('{')) return JSON.parse(trimmed)
  const [, fenced] = /```(?:json)?\s*(\{.*?\})\s*```/s.exec(trimmed) ?? []
  if (fenced === undefined) throw new Error('guardian output was not a JSON object')
  return JSON.parse(fenced)
}
