import { cn } from '../../foundation/kit/cn.ts'
import { Markdown } from '../markdown/markdown.tsx'

interface CommentaryMessageProps {
  id: string
  text: string
  active?: boolean
  isStreaming?: boolean
  cwd?: string
}

/** What the agent says between its steps. */
export function CommentaryMessage({ id, text, active, isStreaming, cwd }: CommentaryMessageProps) {
  return (
    <div data-message-id={id} className="py-1">
      <Markdown
        text={text}
        mode={isStreaming ? 'streaming' : 'static'}
        cwd={cwd}
        // Only its newest block shimmers: a mask over a whole long text would be painted anew for every frame.
        className={cn('text-muted-foreground text-ui', active && '*:last:shimmer')}
      />
    </div>
  )
}
