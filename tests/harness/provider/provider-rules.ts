/*
 * Decides whether a model request would be refused, and with which status and message. The size is
 * checked first; then one generator chains the checks of members, tools, cache marks, message
 * order, single blocks and media. The caller takes the first message that comes out and drops the
 * rest, so the order of the checks is part of the result. The checks only read the request and
 * keep nothing from one call to the next.
 */
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'
import { MODEL_IDS } from '../../../src/shared/model-routes.ts'
import { mediaComplaints } from './media-rules.ts'
import { unknownBlockMembers, unknownRequestMembers } from './request-members.ts'

export interface RequestBody {
  model: string
  system: { type: 'text'; text: string }[]
  tools?: { name: string; input_schema?: object }[]
  messages: { role: string; content: ProviderBlock[] }[]
}

const MAX_REQUEST_BYTES = 32 * 1024 * 1024
const MAX_CACHE_MARKS = 4

export interface Refusal {
  status: number
  message: string
}

/** What the provider answers to a request that it refuses; nothing when it takes it. The betas come in a header. */
export function refusalOf(request: RequestBody, betas: readonly string[] = []): Refusal | undefined {
  // Counts bytes of the serialized request, not characters, so text outside ASCII weighs more than
  // its length.
  if (Buffer.byteLength(JSON.stringify(request)) > MAX_REQUEST_BYTES) {
    return { status: 413, message: 'Request exceeds the maximum size' }
  }
  // Returns on the first complaint. The generator is lazy, so no check behind that one runs.
  for (const message of complaintsAbout(request, betas)) return { status: 400, message }
  return undefined
}

function* complaintsAbout(request: RequestBody, betas: readonly string[]): Generator<string> {
  yield* unknownRequestMembers(request, betas)
  yield* smallModelComplaints(request)
  const { system, tools = [], messages } = request
  // A set drops repeated names, so it is smaller than the list as soon as two tools share one.
  if (new Set(tools.map(({ name }) => name)).size < tools.length) yield 'tools: Tool names must be unique.'
  for (const [at, { name, input_schema: schema }] of tools.entries()) {
    if (!/^[\w-]{1,128}$/.test(name)) yield `tools.${at}.custom.name: String should match pattern`
    // Looks at the top level of the schema alone; the same words deeper inside it pass.
    if (schema && ['oneOf', 'allOf', 'anyOf'].some(word => word in schema)) {
      yield `tools.${at}.custom.input_schema: input_schema does not support oneOf, allOf, or anyOf at the top level`
    }
  }

  // Splitting gives one piece more than there are marks, hence the subtraction: five marks make
  // six pieces. Marks at any depth count, while a text that merely quotes the marker does not,
  // because its quotes are escaped in the JSON. A mark set to null is not counted either.
  const marks = JSON.stringify([system, tools, messages]).split('"cache_control":{').length - 1
  if (marks > MAX_CACHE_MARKS) {
    yield `A maximum of ${MAX_CACHE_MARKS} blocks with cache_control may be provided. Found ${marks}.`
  }
  yield* orderComplaints(messages)
  const blocks = [...blocksOf(messages)]
  for (const [path, block, role] of blocks) {
    yield* unknownBlockMembers(block, path)
    const complaint = blockComplaint(block, role)
    if (complaint) yield `${path}: ${complaint}`
  }
  // Media are judged over all blocks at once, since the limit on image sides and the rule on
  // citations depend on the whole request.
  yield* mediaComplaints(blocks.map(([path, block]) => [path, block]))
}

/** The guardian's model takes neither an effort nor adaptive thinking. */
function* smallModelComplaints({ model, ...more }: RequestBody): Generator<string> {
  // These members are not declared in RequestBody, so they are read from the rest of the object
  // through a cast.
  const { thinking, output_config } = more as { thinking?: { type: string }; output_config?: object }
  if (model !== MODEL_IDS.haiku) return
  if (thinking?.type === 'adaptive') yield 'adaptive thinking is not supported on this model'
  if (output_config && 'effort' in output_config) yield 'This model does not support the effort parameter.'
}

/** Every block with its path and its message's role, also those within results. */
function* blocksOf(messages: RequestBody['messages']): Generator<[string, ProviderBlock, string]> {
  for (const [at, { role, content }] of messages.entries()) {
    for (const [index, block] of content.entries()) {
      const path = `messages.${at}.content.${index}`
      yield [path, block, role]
      // Content may be a string, a list or missing. None of these has a `type` of its own, so only
      // a single result object gets past the next condition.
      const inner = (block.content ?? {}) as { type?: string; content?: ProviderBlock }
      if (inner.type === 'web_fetch_result' && inner.content) {
        yield [`${path}.web_fetch_tool_result.content.content`, inner.content, role]
      }
      if (block.type !== 'tool_result' || !Array.isArray(block.content)) continue
      for (const [part, found] of block.content.entries()) {
        // A nested block takes the role of its message, and its path goes on from that of the
        // result around it.
        yield [`${path}.tool_result.content.${part}`, found, role]
      }
    }
  }
}

/** Who may speak when, and what has to answer what. */
function* orderComplaints(messages: RequestBody['messages']): Generator<string> {
  const [first] = messages
  // An empty conversation is refused here as well, since there is neither a role nor a first block
  // to match.
  if (first?.role !== 'user' && first?.content[0]?.type !== 'compaction') {
    yield 'messages: first message must use the "user" role'
  }
  const callIds = new Set<unknown>()
  /** Calls in the last message, each owed a result in the next. */
  let owed: unknown[] = []
  /** Searches that the provider has not finished. */
  const searches = new Map<unknown, unknown>()

  for (const [at, message] of messages.entries()) {
    const { role, content } = message
    const path = `messages.${at}`
    for (const name of Object.keys(message)) {
      if (name !== 'role' && name !== 'content') yield `${path}.${name}: Extra inputs are not permitted`
    }
    if (role !== 'user' && role !== 'assistant') yield `${path}.role: Input should be 'user' or 'assistant'`
    if (role === 'assistant' && content.at(-1)?.type === 'thinking') {
      yield `${path}: The final block in an assistant message cannot be \`thinking\`.`
    }
    if (content.length === 0) yield `${path}: all messages must have non-empty content`

    const results = content.filter(({ type }) => type === 'tool_result').map(block => block.tool_use_id)
    // At this point `owed` still holds the calls of the previous message, so a result that comes a
    // message too late is a stray one.
    const stray = results.find(id => !owed.includes(id))
    if (stray !== undefined) {
      yield `${path}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${stray}. Each \`tool_result\` block must have a corresponding \`tool_use\` block in the previous message.`
    }
    if (new Set(results).size < results.length) {
      yield `${path}: each tool_use must have a single result. Found multiple \`tool_result\` blocks with id: ${results}`
    }
    // Results must stand at the head of the message. With one result behind a text, the first
    // block is the text, so the result does not count and every owed call is reported as missing.
    const isFirst = content.slice(0, results.length).every(({ type }) => type === 'tool_result')
    const missing = isFirst ? owed.filter(id => !results.includes(id)) : owed
    if (missing.length > 0) {
      // The blame goes to the message before. The index cannot fall below zero, because nothing is
      // owed at the first message.
      yield `messages.${at - 1}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${missing}. Each \`tool_use\` block must have a corresponding \`tool_result\` block in the next message.`
    }
    // A map keeps the order of insertion, so this is the oldest open search, as a pair of id and
    // name.
    const [search] = searches
    // A user message made up of tool results alone may come while a search is open; anything more
    // in it requires that the search has been answered.
    if (role === 'user' && content.length > results.length && search) {
      yield `${path}: \`${search[1]}\` tool use with id \`${search[0]}\` was found without a corresponding \`${search[1]}_tool_result\` block`
    }

    // Replaced with each message, so a debt lasts for one message, while `callIds` grows over the
    // whole conversation. This must come after the checks above, which need the old value.
    owed = content.filter(({ type }) => type === 'tool_use').map(({ id }) => id)
    for (const id of owed) {
      if (callIds.has(id)) yield `${path}: \`tool_use\` ids must be unique`
      callIds.add(id)
    }
    for (const { type, id, name, tool_use_id } of content) {
      if (type === 'server_tool_use') searches.set(id, name)
      // Blocks are taken in order, so a search and its result may share a message if the search
      // comes first. Deleting settles the search, and a second result for the same id finds
      // nothing and is refused.
      if (/^web_.*_tool_result$/.test(type) && !searches.delete(tool_use_id)) {
        yield `${path}: unexpected \`tool_use_id\` found in \`${type}\` blocks: ${tool_use_id}`
      }
    }
  }
  const last = messages.at(-1)
  // A conversation may end with the assistant when that message holds a `server_tool_use` block,
  // as a paused step does.
  if (last?.role === 'assistant' && !last.content.some(({ type }) => type === 'server_tool_use')) {
    yield 'This model does not support assistant message prefill. The conversation must end with a user message.'
  }
}

function blockComplaint(block: ProviderBlock, role: string): string | undefined {
  switch (block.type) {
    case 'text':
      if (block.text === '') return 'text content blocks must be non-empty'
      return /\S/.test(String(block.text))
        ? undefined
        : 'text content blocks must contain non-whitespace text'
    case 'thinking':
      // A missing signature is refused like an empty one.
      return block.signature ? undefined : 'Invalid `signature` in `thinking` block'
    case 'compaction':
      return block.content === '' ? 'compaction content must be non-empty' : undefined
    case 'tool_use':
    case 'server_tool_use': {
      const { id, input } = block
      if (role !== 'assistant') return `\`${block.type}\` blocks can only be in \`assistant\` messages`
      if (!/^[\w-]+$/.test(String(id))) return "id: String should match pattern '^[a-zA-Z0-9_-]+$'"
      return typeof input === 'object' && input !== null && !Array.isArray(input)
        ? undefined
        : 'input: Input should be a valid dictionary'
    }
    case 'tool_result': {
      if (role !== 'user') return '`tool_result` blocks can only be in `user` messages'
      const { is_error, content } = block
      // The rules below hold for failed results only; a successful one may be empty or carry
      // images.
      if (!is_error) return undefined
      if (!content || (Array.isArray(content) && content.length === 0)) {
        return 'content cannot be empty if `is_error` is true'
      }
      return Array.isArray(content) && content.some(({ type }) => type !== 'text')
        ? 'all content must be type `text` if `is_error` is true'
        : undefined
    }
    case 'image':
    case 'document':
      // Documents pass in both roles, because one found inside a web fetch result is given the
      // role of the message around it.
      return role === 'user' || block.type === 'document'
        ? undefined
        : '`image` blocks can only be in `user` messages'
  }
  // Block types without a case have no rule of their own here.
  return undefined
}
