/*
 * Defines the custom tags with their attributes, views and streaming behaviour, and builds from
 * them the registry that a pipeline takes. Each requested name is resolved to a definition, the
 * ones for every registry are added, and the result is spread over the separate lists and records
 * of TagRegistry.
 */
import type { TagRegistry, WidgetView } from '../pipeline/tag-registry.ts'
import { UserInteractionEcho, WidgetInteractionEcho } from './echoes.tsx'
import { FILE_ATTRIBUTES } from './file-attributes.ts'
import { RefChip } from './ref-chip.tsx'
import { REF_ATTRIBUTES } from './reference.ts'
import { UnknownWidget } from './unknown-widget.tsx'
import { WidgetFile } from './widget-file.tsx'

interface WidgetDefinition {
  tag: string
  /** Those that the sanitiser lets through. */
  attributes: string[]
  component: WidgetView
  /** Its content is text only. */
  literal: boolean
  /** It stays hidden in a stream until it is complete. */
  widget: boolean
}

/** Meant for the model, not for the reader. */
const DeveloperInstructions = () => null

/**
 * The attributes listed here must cover what the component reads. The "user-interaction" view, for
 * one, draws nothing without its "message-id".
 */
const DEFINITIONS: WidgetDefinition[] = [
  {
    tag: 'developer-instructions',
    attributes: [],
    component: DeveloperInstructions,
    literal: true,
    widget: false,
  },
  { tag: 'widget-file', attributes: FILE_ATTRIBUTES, component: WidgetFile, literal: true, widget: true },
  {
    tag: 'widget-interaction',
    attributes: ['key', 'tag', 'summary'],
    component: WidgetInteractionEcho,
    literal: true,
    widget: true,
  },
  {
    tag: 'user-interaction',
    attributes: ['message-id', 'summary'],
    component: UserInteractionEcho,
    literal: true,
    widget: false,
  },
]

/** In every registry. */
const LITERAL_SINKS: WidgetDefinition[] = [
  { tag: 'ref', attributes: REF_ATTRIBUTES, component: RefChip, literal: false, widget: false },
]

export const WIDGET_TAGS: readonly string[] = DEFINITIONS.map(({ tag }) => tag)

/**
 * Called without tags, it takes all of the definitions above; with an empty list, "ref" alone
 * remains.
 */
export function buildWidgetRegistry(tags: readonly string[] = WIDGET_TAGS): TagRegistry {
  // The set compares by identity, which works because a known tag yields the shared definition
  // object: asking for "ref" by name does not list it a second time.
  const definitions = [...new Set([...tags.map(definitionOf), ...LITERAL_SINKS])]
  return {
    allowedTags: definitions.map(({ tag }) => tag),
    literalTagNames: definitions.filter(({ literal }) => literal).map(({ tag }) => tag),
    widgetTagNames: definitions.filter(({ widget }) => widget).map(({ tag }) => tag),
    perTagAllowedAttributes: Object.fromEntries(definitions.map(({ tag, attributes }) => [tag, attributes])),
    components: Object.fromEntries(definitions.map(({ tag, component }) => [tag, component])),
  }
}

/**
 * A name without a definition still becomes an allowed tag, but with no attributes and the view
 * that reports it as unknown. Being a widget, it also stays hidden in a stream until it is
 * complete.
 */
function definitionOf(tag: string): WidgetDefinition {
  const known = [...DEFINITIONS, ...LITERAL_SINKS].find(definition => definition.tag === tag)
  return known ?? { tag, attributes: [], component: UnknownWidget, literal: true, widget: true }
}
