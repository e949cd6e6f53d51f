/*
 * Supplies the function through which GuardianClient asks the model. It opens a streamed request
 * through the host, feeds the events that the broker passes on for that stream into a consumer,
 * and returns the visible text unparsed. Failures are thrown; GuardianClient turns them into a
 * question to the person.
 */
import { WORKER_ROUTES } from '../../shared/model-routes.ts'
import type { HostLink } from '../contracts.ts'
import { buildWorkerBody } from '../model/request-body.ts'
import type { ModelStreamBroker } from '../model/stream-broker.ts'
import { StreamConsumer } from '../model/stream-consumer.ts'
import type { AskGuardian } from './guardian-client.ts'
import { GUARDIAN_SYSTEM } from './guardian-facts.ts'

/** Applies to the request and to each pause in its stream. It is short because the agent waits for the verdict. */
const GUARDIAN_TIMEOUT_MS = 12_000

export function guardianModel(host: HostLink, broker: ModelStreamBroker): AskGuardian {
  return async ({ threadId, turnId, facts }, signal) => {
    const { model, effort, maxTokens } = WORKER_ROUTES.guardian
    const messages = [{ role: 'user' as const, content: [{ type: 'text', text: facts }] }]
    const body = buildWorkerBody({ model, effort, maxTokens, system: GUARDIAN_SYSTEM, messages })
    const cancellation = signal ? { signal } : {}
    const { streamId } = await host.request(
      'model/request',
      { threadId, turnId, stream: true, body },
      { timeoutMs: GUARDIAN_TIMEOUT_MS, ...cancellation },
    )
    const answer = new StreamConsumer()
    // The limit starts anew with each pause, so an answer that keeps arriving may take longer than
    // 12 seconds in all.
    await broker.consume(streamId, event => answer.accept(event), {
      idleTimeoutMs: GUARDIAN_TIMEOUT_MS,
      ...cancellation,
    })
    // Consuming can end normally although the provider reported an error, so this is checked
    // before the text is used.
    if (answer.providerError) throw new Error(answer.providerError.message)
    return StreamConsumer.visibleText(answer.finish())
  }
}
