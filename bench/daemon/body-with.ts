import type { ProviderMessage } from '../../src/agentd/contracts.ts'
import { buildMessagesBody } from '../../src/agentd/model/request-body.ts'
import { BASE_INSTRUCTIONS } from '../../src/agentd/model/system-prompt.ts'

/** The body of a request with this history. */
export const bodyWith = (messages: readonly ProviderMessage[]) =>
  buildMessagesBody({
    model: 'claude-opus-5',
    maxTokens: 64_000,
    effort: 'high',
    display: 'summarized',
    tools: [],
    systemBase: BASE_INSTRUCTIONS,
    messages,
  })
