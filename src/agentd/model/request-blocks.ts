import type {
  BetaContentBlock,
  BetaContentBlockParam,
  BetaTextCitation,
  BetaTextCitationParam,
} from '@anthropic-ai/sdk/resources/beta/messages'
import type { ProviderBlock } from '../contracts.ts'
import { listOf, recordOf } from '../lenient-json.ts'

type Members<Known extends { type: string }, Answered extends { type: string }> = {
  [Type in Known['type'] & Answered['type']]?: readonly (keyof Extract<Known, { type: Type }>)[]
}

/**
 * What a request may repeat of an answer. The provider's answers hold more, such as the `file_id` of a citation, and a
 * request with a member or a kind of block that it does not know is refused.
 */
const BLOCK_MEMBERS: Members<BetaContentBlockParam, BetaContentBlock> = {
  text: ['type', 'text', 'citations'],
  thinking: ['type', 'thinking', 'signature'],
  redacted_thinking: ['type', 'data'],
  tool_use: ['type', 'id', 'name', 'input', 'caller'],
  server_tool_use: ['type', 'id', 'name', 'input', 'caller'],
  web_search_tool_result: ['type', 'tool_use_id', 'content', 'caller'],
  web_fetch_tool_result: ['type', 'tool_use_id', 'content', 'caller'],
  compaction: ['type', 'content', 'encrypted_content', 'signature'],
  fallback: ['type', 'from', 'to', 'trigger'],
}

const DOCUMENT = ['type', 'cited_text', 'document_index', 'document_title'] as const
const CITATION_MEMBERS: Members<BetaTextCitationParam, BetaTextCitation> = {
  char_location: [...DOCUMENT, 'start_char_index', 'end_char_index'],
  page_location: [...DOCUMENT, 'start_page_number', 'end_page_number'],
  content_block_location: [...DOCUMENT, 'start_block_index', 'end_block_index'],
  web_search_result_location: ['type', 'cited_text', 'encrypted_index', 'title', 'url'],
}

/**
 * A block of an answer as a request may repeat it; undefined when it may not. A block without a fault is kept as it is.
 */
export function repeatableBlock(block: ProviderBlock): ProviderBlock | undefined {
  const known = knownMembers(block, BLOCK_MEMBERS)
  if (!known || !Array.isArray(known.citations)) return known
  const given = listOf(known.citations)
  const citations = given.flatMap(one => knownMembers(recordOf(one) as ProviderBlock, CITATION_MEMBERS) ?? [])
  return citations.every((citation, at) => citation === given[at]) && citations.length === given.length
    ? known
    : { ...known, citations }
}

function knownMembers(
  value: ProviderBlock,
  kinds: Partial<Record<string, readonly string[]>>,
): ProviderBlock | undefined {
  const members = Object.hasOwn(kinds, value.type) ? kinds[value.type] : undefined
  if (!members) return undefined
  for (const name in value) {
    if (!members.includes(name)) return pick(value, members)
  }
  return value
}

const pick = (value: ProviderBlock, members: readonly string[]): ProviderBlock =>
  Object.fromEntries(Object.entries(value).filter(([name]) => members.includes(name))) as ProviderBlock
