import type { Element, Nodes, Properties } from 'hast'
import { type ComponentType, createElement, type ReactNode } from 'react'
import { VOID_ELEMENTS } from './pipeline/source/split-blocks.ts'

/** What a view of the element table is given: the element, its drawn children and its converted properties. */
export interface ElementProps {
  node: Element
  children?: ReactNode
  [property: string]: unknown
}

/** How each tag is drawn: as another tag or by a view. One that is not listed is drawn as itself. */
export type ElementTable = Readonly<Record<string, string | ComponentType<ElementProps>>>

const DROPPED_PROPS = ['style', 'srcSet', 'srcset', 'dangerouslySetInnerHTML']
/** The line feeds between their children are no content, and not allowed there. */
const TABLE_FRAME = ['table', 'thead', 'tbody', 'tfoot', 'tr']

/** Draws a sanitised tree. Its texts become text nodes: nothing here is ever read as markup again. */
export function renderNode(node: Nodes, table: ElementTable, key: string): ReactNode {
  if (node.type === 'text') return node.value
  if (node.type === 'root') return renderChildren(node.children, table, key)
  if (node.type !== 'element') return null

  const { tagName } = node
  const content = TABLE_FRAME.includes(tagName)
    ? node.children.filter(({ type }) => type !== 'text')
    : node.children
  const children = VOID_ELEMENTS.has(tagName) ? undefined : renderChildren(content, table, key)
  const properties = { ...toElementProperties(node.properties), key }
  const view = table[tagName] ?? tagName
  return typeof view === 'string'
    ? createElement(view, properties, children)
    : createElement(view, { ...properties, node }, children)
}

const renderChildren = (nodes: Nodes[], table: ElementTable, prefix: string): ReactNode[] =>
  nodes.map((node, position) => renderNode(node, table, `${prefix}.${position}`))

function toElementProperties(properties: Properties): Record<string, unknown> {
  const converted: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(properties)) {
    if (value === undefined || value === null || value === false) continue
    if (DROPPED_PROPS.includes(name) || /^on[A-Z]/.test(name)) continue
    converted[attributeName(name)] = Array.isArray(value) ? value.join(' ') : value
  }
  return converted
}

function attributeName(name: string): string {
  // `ariaDescribedBy` is "aria-describedby", with one dash only.
  if (/^aria[A-Z]/.test(name)) return `aria-${name.slice('aria'.length).toLowerCase()}`
  return /^data[A-Z]/.test(name) ? name.replace(/[A-Z]/g, '-$&').toLowerCase() : name
}
