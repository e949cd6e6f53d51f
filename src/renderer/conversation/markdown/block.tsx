import { createContext, memo } from 'react'
import type { MarkdownBlock } from './pipeline/markdown-pipeline.ts'
import { type ElementTable, renderNode } from './render-node.ts'

/** True inside a block that is still arriving, such as code whose fence is open. */
export const StreamingBlockContext = createContext(false)

type BlockProps = MarkdownBlock & { isStreamingTail: boolean; table: ElementTable }

/** The same text has the same tree, so while a message grows only its last block redraws. */
export const Block = memo(function Block({
  root,
  index,
  isIncomplete,
  dir,
  isStreamingTail,
  table,
}: BlockProps) {
  return (
    <div
      dir={dir}
      data-block={index}
      data-incomplete={isIncomplete || undefined}
      data-stream-tail={isStreamingTail || undefined}
    >
      <StreamingBlockContext value={isIncomplete && isStreamingTail}>
        {renderNode(root, table, String(index))}
      </StreamingBlockContext>
    </div>
  )
})
