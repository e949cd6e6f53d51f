import type { Element } from 'hast'
import type { ComponentType } from 'react'

export interface WidgetProps {
  node: Element
}

/** Draws a custom tag from its attributes, never from its content. */
export type WidgetView = ComponentType<WidgetProps>

/** The custom tags that a pipeline accepts. */
export interface TagRegistry {
  readonly allowedTags: readonly string[]
  /** Their content is text only. */
  readonly literalTagNames: readonly string[]
  /** They stay hidden in a stream until their closing tag has arrived. */
  readonly widgetTagNames: readonly string[]
  readonly perTagAllowedAttributes: Readonly<Record<string, string[]>>
  readonly components: Readonly<Record<string, WidgetView>>
}

export const EMPTY_TAG_REGISTRY: TagRegistry = {
  allowedTags: [],
  literalTagNames: [],
  widgetTagNames: [],
  perTagAllowedAttributes: {},
  components: {},
}
