import { Markdown } from '../markdown/markdown.tsx'

/** What the agent says between its steps. */
export function CommentaryMessage({ id, text, cwd }: { id: string; text: string; cwd?: string }) {
  return (
    <div data-message-id={id} className="py-1">
      <Markdown text={text} cwd={cwd} className="text-muted-foreground text-ui" />
    </div>
  )
}
