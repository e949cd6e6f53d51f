import type { SubAgentActivityItem, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import { parseRecord, stringOf } from '../../lenient-json.ts'

type Activity = Pick<SubAgentActivityItem, 'agentName' | 'kind' | 'text' | 'taskId'>

/** What is told of a task that another one has waited for, by its outcome. One that still works is no news. */
const NEWS: Record<string, Pick<Activity, 'kind' | 'text'>> = {
  completed: { kind: 'result', text: 'completed.' },
  failed: { kind: 'failed', text: 'failed.' },
  stopped: { kind: 'stopped', text: 'was stopped.' },
  waiting_for_person: { kind: 'waiting', text: 'is waiting for you.' },
}

/** What the timeline tells of another task, from the answer to a tool that started, told or awaited it. */
export function specialistActivity(
  tool: DynamicToolName,
  answer: string,
  items: Iterable<ThreadItem>,
): Activity | undefined {
  const { task_id, title, outcome } = parseRecord(answer)
  const taskId = stringOf(task_id) || undefined
  const agentName = stringOf(title) || 'Specialist'
  const about = { agentName, ...(taskId && { taskId }) }
  switch (tool) {
    case 'create_task':
      return { ...about, kind: 'spawn', text: `${agentName} started.` }
    case 'message_task':
      return { ...about, kind: 'message', text: `Update sent to ${agentName}.` }
    case 'wait_task': {
      const news = NEWS[stringOf(outcome)]
      if (!news || (taskId && latestKind(taskId, items) === news.kind)) return undefined
      return { ...about, kind: news.kind, text: `${agentName} ${news.text}` }
    }
    default:
      return undefined
  }
}

/** The model may wait again for a task of which the timeline has told this already. */
const latestKind = (taskId: string, items: Iterable<ThreadItem>): Activity['kind'] | undefined =>
  [...items].filter(item => item.type === 'subAgentActivity').findLast(item => item.taskId === taskId)?.kind
