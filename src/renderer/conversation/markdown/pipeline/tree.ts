import type { Element, Nodes } from 'hast'

/** The sanitiser puts it before every id and name, so that a message cannot shadow the page's own. */
export const CLOBBER_PREFIX = 'user-content-'

export function textContent(node: Nodes): string {
  if (node.type === 'text') return node.value
  return 'children' in node ? node.children.map(textContent).join('') : ''
}

/** An element's attributes as the texts that were written. */
export function attributesOf(node?: Element): Record<string, string> {
  const attributes: Record<string, string> = {}
  for (const [name, value] of Object.entries(node?.properties ?? {})) {
    if (value !== undefined && value !== null) attributes[name] = [value].flat().join(' ')
  }
  return attributes
}
