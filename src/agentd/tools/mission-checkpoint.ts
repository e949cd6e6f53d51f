import * as z from 'zod'
import type { ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { addFinishedItem, newItem } from '../threads/timeline.ts'

const claims = z.array(z.string().min(1).max(500)).max(20)

export const ReportCheckpointArgs = z.strictObject({
  status: z.enum(['complete', 'continue', 'needs_user', 'blocked']),
  accomplished: claims,
  remaining: claims,
  evidence: claims,
  question: z.string().max(2000).optional(),
})
export type ReportCheckpointArgs = z.infer<typeof ReportCheckpointArgs>

/** Lets the model say where a mission stands; the main process decides from it whether another turn follows. */
export function checkpointTool(store: ThreadStore): (call: ToolCall<ReportCheckpointArgs>) => ToolResult {
  return function executeCheckpointTool({ state, turn, input: { question, ...report } }) {
    if (!state.config.mission) {
      return { success: false, text: 'This task is not a Mission, so it has no checkpoints to report.' }
    }
    addFinishedItem(store, state, {
      ...newItem(turn.id),
      type: 'missionCheckpoint',
      ...report,
      question: question?.trim() || null,
      synthesized: false,
    })
    return { success: true, text: 'Checkpoint recorded. End the turn now.' }
  }
}

/** Goes into the developer prompt of every mission. */
export const MISSION_INSTRUCTIONS = `This task is a Mission: bounded work with a time and money limit, run across several turns.
- Each turn is one segment. Keep individual commands comfortably below the segment limit; the runtime may shorten a long command to keep the final minute free for a checkpoint.
- Work until the turn's own limits are close, then stop by choice rather than being cut off mid-thought.
- Before any turn ends, call report_checkpoint exactly once with an honest status. A turn that ends without one is recorded as unfinished on your behalf.
- Say "complete" only when the whole Mission is done. Otherwise say "continue" and list the remaining work, because the next segment starts from that list.
- When you stop for lack of time or budget, still call report_checkpoint, with "continue" and what is left.`

/** Closes the last tool results that the model reads before its final step. */
export const MISSION_CHECKPOINT_NUDGE =
  'Before you stop, call report_checkpoint once with an honest status and the work that remains.'

/** Takes back the instructions above, which stay in the prompt, for whatever the person asks for afterwards. */
export const MISSION_HAS_ENDED =
  'The Mission of this task has ended, and its rules no longer hold. No further segment follows by itself: do what the person asks for as a whole, and do not call report_checkpoint.'
