/*
 * Finds what a provider would refuse in a model request because it does not know the member, and
 * words each refusal as a sentence. The exported generators share no state: one checks the top
 * level of the request, the other a single content block and its citations, at the path its caller
 * gives. Both yield nothing for a request that passes, and work only as far as they are iterated.
 * The tables are typed by the SDK, so a misspelt member fails to compile.
 */
import type {
  BetaContentBlockParam,
  BetaTextCitationParam,
  MessageCreateParamsStreaming,
} from '@anthropic-ai/sdk/resources/beta/messages'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'
import { BETAS } from '../../../src/shared/model-routes.ts'

/**
 * Ties each tag of a union to member names of that variant alone. Tags are optional here, so one
 * left out of a table still compiles, and unknownMembers then reports it as an unexpected tag.
 */
type MembersOf<Union extends { type: string }> = {
  [Type in Union['type']]?: readonly (keyof Extract<Union, { type: Type }>)[]
}

/** What a request may hold, beside "type" and "cache_control": the provider refuses every other member. */
const BLOCK_MEMBERS: MembersOf<BetaContentBlockParam> = {
  text: ['text', 'citations'],
  image: ['source'],
  document: ['source', 'citations', 'context', 'title'],
  thinking: ['thinking', 'signature'],
  redacted_thinking: ['data'],
  tool_use: ['id', 'input', 'name', 'caller'],
  tool_result: ['tool_use_id', 'content', 'is_error'],
  server_tool_use: ['id', 'input', 'name', 'caller'],
  web_search_tool_result: ['tool_use_id', 'content', 'caller'],
  web_fetch_tool_result: ['tool_use_id', 'content', 'caller'],
  compaction: ['content', 'encrypted_content', 'signature'],
  fallback: ['from', 'to', 'trigger'],
}

const CITATION_MEMBERS: MembersOf<BetaTextCitationParam> = {
  char_location: ['cited_text', 'document_index', 'document_title', 'start_char_index', 'end_char_index'],
  page_location: ['cited_text', 'document_index', 'document_title', 'start_page_number', 'end_page_number'],
  content_block_location: [
    'cited_text',
    'document_index',
    'document_title',
    'start_block_index',
    'end_block_index',
  ],
  web_search_result_location: ['cited_text', 'encrypted_index', 'title', 'url'],
}

const REQUEST_MEMBERS: readonly (keyof MessageCreateParamsStreaming)[] = [
  'model',
  'max_tokens',
  'thinking',
  'output_config',
  'context_management',
  'system',
  'tools',
  'messages',
  'stream',
  'fallbacks',
]

/** Members that the provider knows only in requests whose header names the beta. */
const BETA_OF: Partial<Record<string, string>> = {
  context_management: BETAS.contextManagement,
  fallbacks: BETAS.serverSideFallback,
}

const REFUSED = 'Extra inputs are not permitted'

export function* unknownRequestMembers(request: object, betas: readonly string[]): Generator<string> {
  for (const name of Object.keys(request)) {
    // Undefined for a member that needs no beta, which then passes by the list alone. With empty
    // betas, "fallbacks" is listed but still yields "fallbacks: Extra inputs are not permitted".
    const beta = BETA_OF[name]
    const isKnown = (REQUEST_MEMBERS as readonly string[]).includes(name)
    if (!isKnown || (beta && !betas.includes(beta))) yield `${name}: ${REFUSED}`
  }
}

export function* unknownBlockMembers(block: ProviderBlock, path: string): Generator<string> {
  yield* unknownMembers(block, BLOCK_MEMBERS, path)
  // On a document block this member is a settings object such as { enabled: true }, not a list,
  // and has no entries to check.
  const citations = Array.isArray(block.citations) ? block.citations : []
  for (const [at, citation] of citations.entries()) {
    // For the second citation of a text block at "messages.0.content.1" the path becomes
    // "messages.0.content.1.text.citations.1", to which the citation's own type and member are
    // added.
    yield* unknownMembers(citation, CITATION_MEMBERS, `${path}.${block.type}.citations.${at}`)
  }
}

function* unknownMembers(
  value: { type: string },
  known: Record<string, readonly string[] | undefined>,
  path: string,
): Generator<string> {
  const members = known[value.type]
  if (!members) {
    yield `${path}: Input tag '${value.type}' found using 'type' does not match any of the expected tags`
    return
  }
  // A key counts even when its value is undefined.
  for (const name of Object.keys(value)) {
    if (name !== 'type' && name !== 'cache_control' && !members.includes(name)) {
      yield `${path}.${value.type}.${name}: ${REFUSED}`
    }
  }
}
