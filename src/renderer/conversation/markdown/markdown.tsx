import { useDeferredValue, useMemo } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { Block } from './block.tsx'
import { DEFAULT_COMPONENTS } from './elements/default-components.tsx'
import { createMarkdownPipeline, type MarkdownMode } from './pipeline/markdown-pipeline.ts'
import type { TagRegistry } from './pipeline/tag-registry.ts'
import type { ElementTable } from './render-node.ts'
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

  // A stream is parsed and drawn at low priority, so that typing in the composer never waits for it.
  const isStreaming = mode === 'streaming'
  const deferredText = useDeferredValue(text)
  const shownText = isStreaming ? deferredText : text
  const blocks = useMemo(() => {
    const parsed = pipeline.render(shownText)
    const tail = isStreaming ? parsed.at(-1) : undefined
    return parsed.map(block => (
      <Block key={block.index} {...block} isStreamingTail={block === tail} table={table} />
    ))
  }, [pipeline, shownText, isStreaming, table])

  return (
    <div data-slot="markdown" className={cn('markdown', className)}>
      {blocks}
    </div>
  )
}

const registries = new Map<string, TagRegistry>()

/** The same tags give the same registry, in every view. */
function registryFor(widgets: readonly string[]): TagRegistry {
  const key = widgets.join()
  const registry = registries.get(key) ?? buildWidgetRegistry(widgets)
  registries.set(key, registry)
  return registry
}
