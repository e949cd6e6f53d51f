import type { AgentMessageItem, ReasoningItem } from '../../shared/daemon/thread-items.ts'
import { now } from '../../shared/identifiers.ts'
import { routeForTier } from '../../shared/model-routes.ts'
import { addUsage, type TokenUsage } from '../../shared/usage.ts'
import type { HostLink, ThreadState, ThreadStore, ToolUse } from '../contracts.ts'
import type { ServerTool } from '../model/cache-discipline.ts'
import { buildMessagesBody } from '../model/request-body.ts'
import { type ModelStreamBroker, ModelStreamError } from '../model/stream-broker.ts'
import { StreamConsumer } from '../model/stream-consumer.ts'
import { BASE_INSTRUCTIONS, buildDeveloperInstructions } from '../model/system-prompt.ts'
import { beginItem, newItem } from '../threads/timeline.ts'
import { toolCatalogue } from '../tools/catalogue.ts'
import { MISSION_INSTRUCTIONS } from '../tools/mission-checkpoint.ts'
import { extractWebCitations } from '../tools/web-tools.ts'
import { historyForModel } from './history-for-model.ts'
import { appendProviderMessage } from './provider-history.ts'
import type { TurnRun } from './run-turn.ts'
import type { WebActivity } from './web-activity.ts'

export interface StepServices {
  store: ThreadStore
  host: Pick<HostLink, 'request'>
  streams: ModelStreamBroker
}

export interface ModelStep {
  usage: TokenUsage
  toolUses: ToolUse[]
  /** The model has said its last word, and nobody has anything to add. */
  isFinal: boolean
}

/** Asks the model once, shows its answer while it arrives and adds it to the history. */
export async function modelStep(
  { store, host, streams }: StepServices,
  { state, turn, signal, running }: TurnRun,
  web: WebActivity,
): Promise<ModelStep> {
  const threadId = state.thread.id
  const reasoning: ReasoningItem = { ...newItem(turn.id), type: 'reasoning', summary: '' }
  const message: AgentMessageItem = {
    ...newItem(turn.id),
    type: 'agentMessage',
    phase: 'commentary',
    text: '',
  }
  const finishReasoning = beginItem(store, state, reasoning)
  const finishMessage = beginItem(store, state, message)

  const body = stepBody(state, web.serverTools())
  const { streamId } = await host.request(
    'model/request',
    { threadId, turnId: turn.id, stream: true, body },
    { signal },
  )
  // Citations cut a text into blocks in mid-sentence. Only after a search or a thought does a new paragraph begin.
  let separator = ''
  function tell(text: string): void {
    message.text += text
    store.publish(threadId, 'item/agentMessage/delta', { threadId, itemId: message.id, text })
  }
  const answer = new StreamConsumer({
    onTextDelta(piece) {
      tell(separator + piece)
      separator = ''
    },
    onThinkingDelta(text) {
      reasoning.summary += text
      store.publish(threadId, 'item/reasoning/summaryTextDelta', { threadId, itemId: reasoning.id, text })
    },
    onBlockStart(_, block) {
      if (block.type !== 'text' && message.text) separator = '\n\n'
      if (block.type === 'server_tool_use') web.note(block)
    },
    onBlockStop: (_, block) => block && web.note(block),
  })
  await streams
    .consume(streamId, event => answer.accept(event), { signal })
    .catch(error => {
      // The main process ends the answer to a task that it stops before it tells us to stop the turn.
      const isStopped =
        running.controller.signal.aborted ||
        (error instanceof ModelStreamError && error.failure.kind === 'interrupted')
      // The person's next message may speak of what they have read. After a failure another attempt answers anew.
      const content = [{ type: 'text', text: message.text }]
      if (isStopped) appendProviderMessage(store, state, { role: 'assistant', content })
      throw error
    })
  if (answer.providerError) throw new Error(answer.providerError.message)
  const { content, stopReason, usage } = answer.finish()
  const cut = CUT_SHORT.get(stopReason ?? '')
  const toolUses = StreamConsumer.toolUses({ content }).map(use => ({
    ...use,
    isCutOff: cut !== undefined && use.id === content.at(-1)?.id,
  }))
  if (cut && toolUses.length === 0) tell(paragraphAfter(message.text) + cut)

  state.thread = { ...state.thread, usage: addUsage(state.thread.usage, usage), updatedAt: now() }
  store.publish(threadId, 'thread/tokenUsage/updated', { threadId, usage: state.thread.usage })

  web.projectWebActivity(content)

  // Without an "await" from here to the turn's end: what the person adds either keeps the turn going or is refused.
  const isFinal = toolUses.length === 0 && stopReason !== 'pause_turn' && running.steering.length === 0
  finishReasoning({})
  const citations = extractWebCitations(content, state.providerMessages)
  finishMessage({ phase: isFinal ? 'final' : 'commentary', citations })
  appendProviderMessage(store, state, { role: 'assistant', content, stopReason })
  return { usage, toolUses, isFinal }
}

/** What an answer ends with that the provider cut off, by its reason. Without it the answer would look finished. */
const CUT_SHORT: ReadonlyMap<string, string> = new Map([
  ['max_tokens', 'This answer was cut off because it became too long. Write "Go on" to get the rest.'],
  [
    'model_context_window_exceeded',
    'This answer was cut off because the task has become too long. Start a new task for the rest.',
  ],
])

/** What has to stand between a text and its next paragraph: an open code block would swallow that. */
function paragraphAfter(text: string): string {
  const fences = text.match(/^ {0,3}```/gm)?.length ?? 0
  return (fences % 2 === 1 ? '\n```' : '') + (text ? '\n\n' : '')
}

function stepBody(state: ThreadState, serverTools: ServerTool[]) {
  const { thread, config } = state
  const { model, maxTokens, display } = routeForTier(thread.tier)
  const { baseInstructions, developerInstructions, mission } = config
  return buildMessagesBody({
    model,
    maxTokens,
    display,
    effort: thread.effort,
    tools: toolCatalogue(config),
    serverTools,
    systemBase: BASE_INSTRUCTIONS,
    systemDeveloper: buildDeveloperInstructions({
      baseInstructions,
      developerInstructions,
      missionInstructions: mission && MISSION_INSTRUCTIONS,
    }),
    messages: historyForModel(state),
  })
}
