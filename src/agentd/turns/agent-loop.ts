import { addUsage, EMPTY_USAGE, type TokenUsage } from '../../shared/usage.ts'
import type { ProviderBlock } from '../contracts.ts'
import type { Members } from '../lenient-json.ts'
import { renderAdditionalContext } from '../model/context-blocks.ts'
import { addFinishedItem, newItem } from '../threads/timeline.ts'
import { MISSION_CHECKPOINT_NUDGE } from '../tools/mission-checkpoint.ts'
import { AGENT_LOOP_LIMITS } from '../turn-limits.ts'
import { forgetSummarized } from './history-for-model.ts'
import { modelStep, type StepServices } from './model-step.ts'
import {
  appendProviderInputAfterRecovery,
  appendProviderMessage,
  appendSteeringInput,
  providerContentFromParts,
  providerHistoryBeforeTurn,
} from './provider-history.ts'
import { untoldFacts } from './remembered-facts.ts'
import type { TurnRun, TurnWork } from './run-turn.ts'
import { type ToolCallServices, toolCalls } from './tool-calls.ts'
import { countUndoneEdits, undoneEditsNote } from './undone-edits.ts'
import { webActivity } from './web-activity.ts'

const STEPS = AGENT_LOOP_LIMITS.providerIterations

/** The work of a turn: the model speaks and its tools run, in turn, until it has nothing more to ask for. */
export function agentLoop(services: StepServices & ToolCallServices): TurnWork {
  const { store } = services

  function begin({ state, turn, input, context }: TurnRun): void {
    if (state.providerMessages.length === 0) {
      for (const message of providerHistoryBeforeTurn(state, turn.id)) {
        appendProviderMessage(store, state, message)
      }
    }
    const memories = untoldFacts(state, context.memories)
    const isNewRequest = !turn.continues?.length
    // A request that brings facts takes them along when it is edited. Only the summarized turns then tell of any.
    if (isNewRequest && memories === undefined) forgetSummarized(state)
    const blocks = contextBlocks({ ...context, memories })
    appendProviderInputAfterRecovery(store, state, turn.id, [...blocks, ...providerContentFromParts(input)])
  }

  return async function runAgentLoop(run): Promise<TokenUsage> {
    const { state, turn, signal, running } = run
    begin(run)
    const web = webActivity(store, state, turn)
    const runToolCalls = toolCalls(services, run)
    let usage: TokenUsage = EMPTY_USAGE
    let toldUndone = countUndoneEdits(state)

    for (let step = 1; step <= STEPS; step++) {
      signal.throwIfAborted()
      if (step === STEPS) running.acceptingSteer = false
      // The provider continues a paused answer only while it is the last message, so steering has to wait.
      const isPaused = state.providerMessages.at(-1)?.stopReason === 'pause_turn'
      if (!isPaused) {
        appendSteeringInput(store, state, running)
        const undone = countUndoneEdits(state)
        const news = contextBlocks({
          // The last answer may have begun with a summary of all that came before it.
          memories: untoldFacts(state, run.context.memories),
          // Else the model takes an edit that the person undoes meanwhile for lost, and makes it again.
          undone: undone > toldUndone ? undoneEditsNote(state) : undefined,
        })
        toldUndone = undone
        if (news.length > 0) appendProviderMessage(store, state, { role: 'user', content: news })
      }

      const answer = await modelStep(services, run, web)
      usage = addUsage(usage, answer.usage)
      if (answer.isFinal) return usage
      await runToolCalls(answer.toolUses, step === STEPS - 1 ? [lastWarning(run)] : [])
      // A Mission's last word, for which the warning asks.
      if (step === STEPS && answer.toolUses.some(({ name }) => name === 'report_checkpoint')) return usage
    }

    addFinishedItem(store, state, {
      ...newItem(turn.id),
      type: 'agentMessage',
      phase: 'final',
      text: `This turn reached its ${STEPS}-step safety limit before finishing. The work above is partial — send a follow-up message to continue.`,
    })
    return usage
  }
}

const contextBlocks = (context: Members): ProviderBlock[] =>
  renderAdditionalContext(context).map(text => ({ type: 'text', text }))

function lastWarning({ state, missionHasEnded }: TurnRun) {
  const text =
    'This turn is out of tool steps. Stop calling tools now and summarize what you did, what is verified, and what remains.'
  const isMission = state.config.mission && !missionHasEnded
  return { type: 'text', text: isMission ? `${text} ${MISSION_CHECKPOINT_NUDGE}` : text }
}
