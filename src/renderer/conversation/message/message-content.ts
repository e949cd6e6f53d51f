import { DISK_FULL, READ_ONLY } from '../../../shared/ipc/storage-failures.ts'
import type { MessagePart, RefPart } from '../../../shared/tasks/message-parts.ts'
import { basename } from '../../foundation/format/index.ts'
import { escapeTagBody } from '../markdown/pipeline/source/custom-tags.ts'

export function partsToMarkdown(parts: readonly MessagePart[]): string {
  const pieces = parts.flatMap(part => {
    if (part.type === 'text') return part.text
    return part.type === 'ref' ? refTag(part) : []
  })
  return pieces.join('\n\n')
}

const refTag = ({ refType, label, id }: RefPart) =>
  `<ref type="${attribute(refType)}" name="${attribute(label)}" id="${attribute(id)}"></ref>`

/** A quote would end the value, and a line break the tag. */
const attribute = (value: string) =>
  escapeTagBody(value).replace(/["\r\n]/g, mark => `&#${mark.charCodeAt(0)};`)

/** What the chip of each attached file says. */
export function attachmentsOf(parts: readonly MessagePart[]): { name: string; tooltip: string }[] {
  return parts.flatMap(part => {
    switch (part.type) {
      case 'artifact': {
        const { name, mime, bytes } = part.artifact
        return { name, tooltip: `${mime} · ${bytes.toLocaleString()} bytes` }
      }
      case 'file':
        return { name: part.name, tooltip: part.path }
      case 'image':
        return { name: basename(part.path), tooltip: part.path }
      default:
        return []
    }
  })
}

export const TASK_STOPPED = 'The task was stopped.'

/** Short enough to stand below a message. The banner above the composer tells every cause but the last. */
const SHORT_CAUSES = [DISK_FULL, READ_ONLY, TASK_STOPPED]

export const notSentLine = (failure = ''): string =>
  SHORT_CAUSES.includes(failure) ? `Not sent. ${failure}` : 'Not sent.'
