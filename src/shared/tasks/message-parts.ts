export const MAX_MESSAGE_CHARS = 200_000
export const MAX_MESSAGE_PARTS = 20

export type ArtifactKind = 'attachment' | 'generated'
export const ARTIFACT_FORMATS = [
  'text',
  'markdown',
  'csv',
  'json',
  'mermaid',
  'html',
  'pdf',
  'image',
  'code',
  'docx',
  'pptx',
  'xlsx',
] as const
export type ArtifactFormat = (typeof ARTIFACT_FORMATS)[number]

/** One stored file, carried unchanged by messages, tool results, the timeline and the file panels. */
export interface ArtifactRef {
  id: string
  name: string
  mime: string
  bytes: number
  sha256: string
  kind: ArtifactKind
  format: ArtifactFormat
}

/**
 * Stands in a model request for a file; the main process replaces it with the file's content. The odd name of its type
 * must stay, because the stored logs of tasks hold it.
 */
export interface ArtifactMarker {
  type: 'ostrel_artifact'
  artifact: ArtifactRef
}

/** A web source that the agent cited. */
export interface SourceReference {
  title: string
  url: string
  citedText?: string
}

/** What wrote a text in the person's place, such as another task; a text without an origin is the person's own. */
export const TEXT_ORIGINS = ['mission', 'approval_approved', 'approval_declined', 'task'] as const
export type TextOrigin = (typeof TEXT_ORIGINS)[number]

export interface TextPart {
  v: 1
  type: 'text'
  text: string
  origin?: TextOrigin
  /** Written by a task that nobody attended. */
  unattended?: boolean
}
export interface ImagePart {
  v: 1
  type: 'image'
  path: string
  mime: string
  width?: number
  height?: number
}
export interface FilePart {
  v: 1
  type: 'file'
  path: string
  name: string
  bytes: number
}
export interface ArtifactPart {
  v: 1
  type: 'artifact'
  artifact: ArtifactRef
}
export interface CitationPart {
  v: 1
  type: 'citation'
  citation: SourceReference
}
export interface RefPart {
  v: 1
  type: 'ref'
  refType: 'person' | 'skill' | 'plugin' | 'file'
  id: string
  label: string
}

/** The one content format of messages, queued turns, saved instructions and mission continuations. */
export type MessagePart = TextPart | ImagePart | FilePart | ArtifactPart | CitationPart | RefPart

export const isFromTask = (parts: readonly MessagePart[]): boolean =>
  parts.some(part => part.type === 'text' && part.origin === 'task')

/** Of a message in the person's name: whether they wrote it, and nothing else did in their place. */
export const isByPerson = (parts: readonly MessagePart[]): boolean =>
  !parts.some(part => part.type === 'text' && part.origin)

/** A message's text parts, one to a line. */
export const messageText = (parts: readonly MessagePart[]): string =>
  parts.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n')
