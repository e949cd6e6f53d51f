import { isRecord } from '../../../shared/is-record.ts'
import type { ArtifactMarker, ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import type { ArtifactStore } from './artifact-store.ts'

const MAX_PROVIDER_ARTIFACT_BYTES = 25 * 1024 * 1024
/** The provider takes no more pictures in one request. */
const MAX_PICTURES = 100

/**
 * Puts the task's files in the place of their markers in a model request; the body itself is not changed.
 *
 * A request carries the task's whole history, whose files may well pass the limit together. So they are taken newest
 * first, and those that no longer fit are replaced by a line that names them. So is an older file that has
 * gone from the store, which would otherwise fail every later turn. Only the newest message must be there whole.
 */
export async function resolveArtifactMarkers(
  store: Pick<ArtifactStore, 'providerBlock'>,
  body: unknown,
  conversationId: string | undefined,
): Promise<unknown> {
  if (conversationId === undefined) throw new Error('The task owning this model request no longer exists.')
  const markers = markersIn(body)
  if (markers.length === 0) return body

  const newest = markersIn(isRecord(body) && Array.isArray(body.messages) ? body.messages.at(-1) : body)
  const blocks = new Map<ArtifactMarker, unknown>()
  let total = 0
  for (const marker of withoutOldPictures(markers).toReversed()) {
    const block = await store.providerBlock(marker.artifact, conversationId).catch(error => {
      if (newest.includes(marker)) throw error
      return unavailable(marker.artifact)
    })
    total += Buffer.byteLength(JSON.stringify(block))
    if (total <= MAX_PROVIDER_ARTIFACT_BYTES) blocks.set(marker, block)
    else if (!newest.includes(marker)) break
    else {
      throw new Error(
        'Expanded artifact previews exceed the 25 MiB model-request limit. Attach fewer or smaller files.',
      )
    }
  }
  return replaceMarkers(body, marker => blocks.get(marker) ?? leftOut(marker.artifact))
}

/** Pictures leave by the half: with one more gone at every step, the provider's cache would never hold. */
function withoutOldPictures(markers: ArtifactMarker[]): ArtifactMarker[] {
  const pictures = markers.filter(({ artifact }) => artifact.format === 'image')
  const half = MAX_PICTURES / 2
  const surplus = Math.ceil(Math.max(0, pictures.length - MAX_PICTURES) / half) * half
  const old = new Set(pictures.slice(0, surplus))
  return markers.filter(marker => !old.has(marker))
}

const leftOut = ({ name }: ArtifactRef) => ({
  type: 'text',
  text: `[The file ${JSON.stringify(name)} was shown earlier and is left out here to make room for newer files.]`,
})

const unavailable = ({ name }: ArtifactRef) => ({
  type: 'text',
  text: `[The file ${JSON.stringify(name)} belongs here but is no longer available.]`,
})

/** In document order. */
function markersIn(value: unknown, found: ArtifactMarker[] = []): ArtifactMarker[] {
  if (isMarker(value)) found.push(value)
  else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) markersIn(member, found)
  }
  return found
}

function replaceMarkers(value: unknown, blockFor: (marker: ArtifactMarker) => unknown): unknown {
  if (isMarker(value)) return blockFor(value)
  if (Array.isArray(value)) return value.map(element => replaceMarkers(element, blockFor))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, replaceMarkers(member, blockFor)]),
  )
}

const isMarker = (value: unknown): value is ArtifactMarker =>
  isRecord(value) && value.type === 'ostrel_artifact' && isArtifactRef(value.artifact)

const isArtifactRef = (value: unknown): value is ArtifactRef =>
  isRecord(value) &&
  [value.id, value.name, value.mime, value.sha256, value.format].every(text => typeof text === 'string') &&
  typeof value.bytes === 'number' &&
  (value.kind === 'attachment' || value.kind === 'generated')
