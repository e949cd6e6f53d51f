import { CLOBBER_PREFIX } from '../pipeline/tree.ts'

export const REF_ATTRIBUTES = 'type name path kind id title icon-url user-id email image-url'.split(' ')
const REF_TYPES = ['file', 'skill', 'plugin', 'person'] as const

export interface Reference {
  type: (typeof REF_TYPES)[number]
  label: string
  /** Of a file that can be opened. */
  path?: string
}

const stripClobberPrefix = (value = '') =>
  value.startsWith(CLOBBER_PREFIX) ? value.slice(CLOBBER_PREFIX.length) : value

/** Nothing if the attributes lack what their type requires. */
export function readReference(attributes: Record<string, string>): Reference | undefined {
  const { path, kind, title, email, 'user-id': userId } = attributes
  const type = REF_TYPES.find(known => known === attributes.type)
  const name = stripClobberPrefix(attributes.name)
  const id = stripClobberPrefix(attributes.id)
  if (!type || !name) return undefined
  // A reference in the person's own message has a type, a label and an id, and nothing to open.
  if (id && Object.keys(attributes).length === 3) return { type, label: name }
  switch (type) {
    case 'file':
      return path && (kind === 'file' || kind === 'image') ? { type, label: name, path } : undefined
    case 'skill':
      return path ? { type, label: name } : undefined
    case 'plugin':
      return id && title ? { type, label: title } : undefined
    case 'person':
      return userId && email ? { type, label: name } : undefined
  }
}
