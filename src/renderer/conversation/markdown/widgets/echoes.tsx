/*
 * Draws the summary of an interaction tag as a muted italic line, or nothing if there is none.
 */
import type { WidgetProps } from '../pipeline/tag-registry.ts'
import { attributesOf } from '../pipeline/tree.ts'

export function WidgetInteractionEcho({ node }: WidgetProps) {
  // Trimmed, so that a summary of spaces alone draws nothing.
  return <Echo summary={attributesOf(node).summary?.trim()} />
}

export function UserInteractionEcho({ node }: WidgetProps) {
  const { 'message-id': messageId, summary } = attributesOf(node)
  return messageId ? <Echo summary={summary} /> : null
}

function Echo({ summary }: { summary?: string }) {
  return summary ? <p className="text-muted-foreground italic">{summary}</p> : null
}
