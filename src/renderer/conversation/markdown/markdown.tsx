import { useDeferredValue, useMemo } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { Block } from './block.tsx'
import { DEFAULT_COMPONENTS } from './elements/default-components.tsx'
import { createMarkdownPipeline, type MarkdownMode } from './pipeline/markdown-pipeline.ts'
import type { TagRegistry } from './pipeline/tag-registry.ts'
import type { ElementTable } from './render-node.ts'
import { usePromptStream } from './use-prompt-stream.ts'
import { buildWidgetRegistry, WIDGET_TAGS } from './widgets/widget-registry.ts'
import './markdown.css'

interface MarkdownProps {
  text: string
  mode?: MarkdownMode
  /** The widget tags to allow. */
  widgets?: readonly string[]
  cwd?: string
  /** They win over every other view. A new record redraws every block. */
  components?: ElementTable
  className?: string
}

/** How many blocks of a long text are drawn first, at its start and at its end: more than a window shows. */
const BLOCKS_AT_EACH_END = 25

/** The one view that shows Markdown. Its text may come from anybody. */
export function Markdown({
  text,
  mode = 'static',
  widgets = WIDGET_TAGS,
  cwd,
  components,
  className,
}: MarkdownProps) {
  const registry = registryFor(widgets)
  const pipeline = useMemo(() => createMarkdownPipeline({ registry, mode, cwd }), [registry, mode, cwd])
  const table = useMemo(
    () => ({ ...DEFAULT_COMPONENTS, ...registry.components, ...components }),
    [registry, components],
  )

  const isStreaming = mode === 'streaming'
  const newest = useMemo(() => {
    const parsed = pipeline.render(text)
    const tail = isStreaming ? parsed.at(-1) : undefined
    const blocks = parsed.map(block => (
      <Block key={block.index} {...block} isStreamingTail={block === tail} table={table} />
    ))
    return { blocks, textLength: text.length }
  }, [pipeline, text, isStreaming, table])
  // A stream is drawn at low priority, so that typing never waits for it. It is parsed at once all the same: on a
  // busy machine deferred parsing would pile up, and all of it fall due when the answer ends.
  const deferred = useDeferredValue(newest, {
    ...newest,
    blocks: newest.blocks.slice(0, BLOCKS_AT_EACH_END),
  })
  const streamed = usePromptStream(newest, deferred)
  const isLong = newest.blocks.length > 2 * BLOCKS_AT_EACH_END

  return (
    <div
      data-slot="markdown"
      data-long={isLong || undefined}
      className={cn('markdown', mode === 'typed' && 'markdown-as-typed', className)}
    >
      {isStreaming ? streamed.blocks : withoutMiddle(newest.blocks, deferred.blocks.length)}
    </div>
  )
}

/**
 * A long text appears with what is drawn of it already and with its end, at one of which the reader is; the rest
 * follows.
 */
const withoutMiddle = <T,>(blocks: T[], drawn: number): T[] =>
  blocks.length > drawn + BLOCKS_AT_EACH_END
    ? [...blocks.slice(0, drawn), ...blocks.slice(-BLOCKS_AT_EACH_END)]
    : blocks

const registries = new Map<string, TagRegistry>()

/** The same tags give the same registry, in every view. */
function registryFor(widgets: readonly string[]): TagRegistry {
  const key = widgets.join()
  const registry = registries.get(key) ?? buildWidgetRegistry(widgets)
  registries.set(key, registry)
  return registry
}
