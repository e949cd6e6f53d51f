/*
 * Turns a model's request to save a text into a file of the task, with a timeline item that shows
 * how it goes. The arguments are checked first, then the item begins, the host is asked over
 * `artifact/create`, and the item is finished with the host's artifact or with the error text. The
 * model gets the same outcome as a ToolResult.
 */
import * as z from 'zod'
import type { ArtifactCreatedItem } from '../../shared/daemon/thread-items.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { HostLink, ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { beginItem, newItem } from '../threads/timeline.ts'
import { safePublicUrl } from './web-tools.ts'

const MAX_CONTENT = 10 * 1024 * 1024

export const CreateArtifactArgs = z.strictObject({
  name: z.string().min(1).max(255),
  format: z.enum(['markdown', 'text', 'csv', 'json', 'mermaid', 'html']),
  content: z.string().max(MAX_CONTENT),
  source_references: z
    .array(z.strictObject({ title: z.string().min(1).max(500), url: z.string().max(4096) }))
    .max(50)
    .optional(),
})
export type CreateArtifactArgs = z.infer<typeof CreateArtifactArgs>

export interface ArtifactServices {
  store: ThreadStore
  host: Pick<HostLink, 'request'>
}

/** Has the main process keep a text as a file of the task. */
export function artifactTool({
  store,
  host,
}: ArtifactServices): (call: ToolCall<CreateArtifactArgs>) => Promise<ToolResult> {
  return async function executeArtifactTool({ state, turn, callId, input, signal }) {
    // The schema lets a name of three spaces through, since it counts before trimming. Refusing it
    // here, ahead of beginItem, leaves no item in the timeline.
    const name = input.name.trim()
    const { format, content } = input
    if (name === '') return { success: false, text: 'Invalid artifact name or format.' }
    // The schema counts UTF-16 units, this counts UTF-8 bytes: 6,000,000 times "é" passes there,
    // but makes 12,000,000 bytes, over the 10,485,760 allowed.
    const bytes = Buffer.byteLength(content)
    if (bytes > MAX_CONTENT) return { success: false, text: 'Artifact content exceeds 10 MiB.' }
    // A source whose address is refused is dropped without failing the call.
    const sourceReferences = sourceCitationArray(input)

    const threadId = state.thread.id
    // From here on each way out must call finish, or the item stays running.
    const finish = beginItem<ArtifactCreatedItem>(store, state, {
      ...newItem(turn.id),
      type: 'artifactCreated',
      callId,
      artifact: {
        id: '00000000-0000-4000-8000-000000000000',
        name,
        mime: 'text/plain',
        bytes,
        sha256: '0'.repeat(64),
        kind: 'generated',
        format,
      },
      sourceReferences,
      status: 'running',
      resultSummary: 'Creating artifact…',
    })
    try {
      const params = { threadId, turnId: turn.id, callId, name, format, content, sourceReferences }
      const { artifact } = await host.request('artifact/create', params, { signal })
      finish({ artifact, status: 'completed', resultSummary: `Created ${artifact.name}.` })
      return { success: true, text: JSON.stringify({ artifact }) }
    } catch (error) {
      const text = errMessage(error)
      // The signal, not the kind of error, decides between interrupted and failed.
      finish({ status: signal.aborted ? 'interrupted' : 'failed', resultSummary: text })
      return { success: false, text }
    }
  }
}

/** The sources that the model names for a file, as far as they are addresses on the web. */
const sourceCitationArray = ({ source_references = [] }: CreateArtifactArgs) =>
  source_references.filter(({ url }) => safePublicUrl(url))
