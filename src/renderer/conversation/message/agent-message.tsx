/*
 * Draws one answer of the agent: its Markdown, the sources that the text does not link itself, and
 * a button that copies the text. Sources and button wait until the stream has ended, as both
 * depend on the whole text.
 */
import { Check, Copy } from 'lucide-react'
import { memo, useMemo } from 'react'
import type { SourceReference } from '../../../shared/tasks/message-parts.ts'
import { useCopy } from '../../foundation/clipboard.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconTooltip } from '../../foundation/kit/popups/tooltip.tsx'
import { Markdown } from '../markdown/markdown.tsx'
import { unlinkedCitations } from './citations.ts'
import { Sources } from './sources.tsx'

interface AgentMessageProps {
  id: string
  text: string
  isStreaming?: boolean
  cwd?: string
  citations?: readonly SourceReference[]
}

/**
 * memo compares props shallowly, so a finished message is not drawn again with its parent as long
 * as the citations array keeps its identity.
 */
export const AgentMessage = memo(function AgentMessage({
  id,
  text,
  isStreaming,
  cwd,
  citations,
}: AgentMessageProps) {
  // Scans the text for addresses again only when text or citations change; in a stream that is
  // with each new piece.
  const sources = useMemo(() => unlinkedCitations(text, citations), [text, citations])
  return (
    <div
      data-slot="message"
      data-role="agent"
      data-message-id={id}
      data-message-selection
      className="group/answer"
    >
      <Markdown text={text} mode={isStreaming ? 'streaming' : 'static'} cwd={cwd} />
      {!isStreaming && sources.length > 0 && <Sources citations={sources} />}
      {!isStreaming && text.trim() && <CopyResponse text={text} />}
    </div>
  )
})

/**
 * Copies the Markdown source, not the drawn text. The hover style relies on the "group/answer"
 * class of the message around it, and keyboard focus reveals the button too.
 */
function CopyResponse({ text }: { text: string }) {
  const [copied, copy] = useCopy()
  return (
    // The button shows only on hover, so negative margins put it in the gap below instead of a row of its own.
    <div className="relative -mb-2 -ml-1.5 flex pt-0.5 in-[[data-turn-id]>:last-child]:-mb-6.5">
      <IconTooltip side="right" label={copied ? 'Copied' : 'Copy response'}>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={copied ? 'Response copied' : 'Copy response'}
          className="text-muted-foreground opacity-0 focus-visible:opacity-100 group-hover/answer:opacity-100"
          onClick={() => copy(text)}
        >
          {copied ? <Check className="size-3.5" /> : <Copy className="size-3.5" />}
        </Button>
      </IconTooltip>
    </div>
  )
}
