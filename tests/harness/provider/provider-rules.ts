import { isDeepStrictEqual } from 'node:util'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'

export interface RequestBody {
  model: string
  system: { type: 'text'; text: string }[]
  tools?: { name: string }[]
  messages: { role: string; content: ProviderBlock[] }[]
}

/** Why the provider would refuse a request; nothing when it would take it. */
export function refusalOf({ tools = [], messages }: RequestBody): string | undefined {
  const names = tools.map(({ name }) => name)
  if (new Set(names).size < names.length) return 'tools: names must be unique'
  const [complaint] = complaintsAbout(messages)
  return complaint
}

function* complaintsAbout(messages: RequestBody['messages']): Generator<string> {
  if (messages[0]?.role !== 'user') yield 'messages: the first message must be the user’s'
  const callIds = new Set<unknown>()
  /** Calls in the last message, each owed a result in the next. */
  let owed: unknown[] = []
  /** Searches that the provider has not finished. */
  const searches = new Set<unknown>()

  for (const [at, message] of messages.entries()) {
    const { role, content } = message
    const complain = (what: string) => `messages.${at}: ${what}`
    if (!isDeepStrictEqual(Object.keys(message).sort(), ['content', 'role'])) yield complain('extra inputs')
    if (role !== 'user' && role !== 'assistant') yield complain(`unexpected role ${role}`)
    if (content.length === 0) yield complain('content must not be empty')
    for (const block of content) {
      const complaint = complaintAbout(block, role)
      if (complaint) yield complain(complaint)
    }

    const results = content.filter(({ type }) => type === 'tool_result').map(block => block.tool_use_id)
    if (!isDeepStrictEqual(new Set(results), new Set(owed)) || results.length !== owed.length) {
      yield complain(`results for [${results}], but the message before it calls [${owed}]`)
    }
    if (content.slice(0, results.length).some(({ type }) => type !== 'tool_result') && results.length > 0) {
      yield complain('tool results must come first')
    }
    if (role === 'user' && content.length > results.length && searches.size > 0) {
      yield complain(`searches without a result: ${[...searches]}`)
    }

    owed = content.filter(({ type }) => type === 'tool_use').map(({ id }) => id)
    for (const id of owed) {
      if (callIds.has(id)) yield complain(`tool call ids must be unique: ${id}`)
      callIds.add(id)
    }
    for (const { type, id, tool_use_id } of content) {
      if (type === 'server_tool_use') searches.add(id)
      if (/^web_.*_tool_result$/.test(type) && !searches.delete(tool_use_id)) {
        yield complain(`a result without its search: ${tool_use_id}`)
      }
    }
  }
  const last = messages.at(-1)
  if (last?.role === 'assistant' && !last.content.some(({ type }) => type === 'server_tool_use')) {
    yield 'messages: the last message must be the user’s'
  }
}

function complaintAbout(block: ProviderBlock, role: string): string | undefined {
  switch (block.type) {
    case 'text':
      return /\S/.test(String(block.text)) ? undefined : 'text must not be blank'
    case 'thinking':
      return block.signature ? undefined : 'thinking must be signed'
    case 'tool_use':
    case 'server_tool_use': {
      const { id, input } = block
      if (role !== 'assistant') return 'only the assistant calls tools'
      if (!/^[\w-]+$/.test(String(id))) return `no valid id: ${id}`
      return typeof input === 'object' && input !== null && !Array.isArray(input)
        ? undefined
        : 'tool input must be an object'
    }
    case 'tool_result': {
      const parts = Array.isArray(block.content) ? block.content : []
      return block.is_error && parts.some(({ type }) => type !== 'text')
        ? 'a failed result holds only text'
        : undefined
    }
    // The main process puts the file's content in its place.
    case 'ostrel_artifact':
      return role === 'user' ? undefined : 'files are the user’s'
    default:
      return block.type ? undefined : 'a block needs a type'
  }
}
