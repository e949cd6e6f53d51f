import type { SubAgentActivityItem, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import { parseRecord, stringOf } from '../../lenient-json.ts'

type Activity = Pick<SubAgentActivityItem, 'agentName' | 'kind' | 'text' | 'taskId'>

/** What the timeline tells of another task, from the answer to a tool that started, told or awaited it. */
export function specialistActivity(
  tool: DynamicToolName,
  answer: string,
  items: Iterable<ThreadItem>,
): Activity | undefined {
  const { task_id, title, action } = parseRecord(answer)
  const taskId = stringOf(task_id) || undefined
  const agentName = stringOf(title) || 'Specialist'
  const about = { agentName, ...(taskId && { taskId }) }
  switch (tool) {
    case 'create_task':
      return { ...about, kind: 'spawn', text: `${agentName} started.` }
    case 'message_task':
      return { ...about, kind: 'message', text: `Update sent to ${agentName}.` }
    case 'wait_task':
      if (action !== 'idle' || (taskId && hasResult(taskId, items))) return undefined
      return { ...about, kind: 'result', text: `${agentName} completed.` }
    default:
      return undefined
  }
}

/** The model may wait again for a task that it has seen finished. */
const hasResult = (taskId: string, items: Iterable<ThreadItem>): boolean =>
  [...items].some(
    item => item.type === 'subAgentActivity' && item.kind === 'result' && item.taskId === taskId,
  )
