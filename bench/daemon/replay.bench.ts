/*
 * Writes 20 task logs of JSON lines to a temporary folder, then times replaying them all against
 * merely reading them as UTF-8 text. The logs are complete before the first measurement and do not
 * change during it. Both sides take each entry of the folder for a log, so nothing else may be put
 * there.
 */
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fallbackExecutionConfig } from '../../src/agentd/threads/execution-config.ts'
import { replayLog } from '../../src/agentd/threads/replay.ts'
import { compare, timed } from '../runner.ts'

const LOGS = 20
const LOG_BYTES = 10_000_000

/** What a task logs in one step: an answer word by word, a call, and what the tool found. */
function step(threadId: string, at: number): object[] {
  const item = { id: `item-${at}`, turnId: 'turn', type: 'agentMessage', phase: 'commentary', createdAt: 1 }
  const word = { method: 'item/agentMessage/delta', params: { threadId, itemId: item.id, text: 'word ' } }
  // The completed item and the provider's message repeat what the 200 deltas add up to: 200 × 5 =
  // 1,000 characters.
  const said = 'word '.repeat(200)
  const call = { type: 'tool_use', id: `call-${at}`, name: 'read_file', input: { path: 'notes.txt' } }
  const answer = { role: 'assistant', content: [{ type: 'text', text: said }, call] }
  const result = { type: 'tool_result', tool_use_id: call.id, content: 'a line of notes\n'.repeat(500) }
  // Makes 204 records: the start, 200 deltas, the completed item and two provider messages. The
  // deltas are one object repeated, which suffices because it is only serialized.
  return [
    { method: 'item/started', params: { threadId, item: { ...item, text: '' } } },
    ...Array(200).fill(word),
    { method: 'item/completed', params: { threadId, item: { ...item, text: said } } },
    { recordType: 'provider/message', threadId, message: answer },
    { recordType: 'provider/message', threadId, message: { role: 'user', content: [result] } },
  ]
}

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
for (let log = 0; log < LOGS; log++) {
  const threadId = `thread-${log}`
  const path = join(folder, `${threadId}.jsonl`)
  const append = (entries: object[]) => {
    const lines = entries.map(entry => `${JSON.stringify(entry)}\n`).join('')
    appendFileSync(path, lines)
    // This counts characters, which equals the bytes on disk because all of the text is ASCII. A
    // letter beyond ASCII would make the logs larger than counted.
    return lines.length
  }
  append([{ method: 'thread/started', params: { thread: { id: threadId, cwd: '/' } } }])
  // A log ends with the step that reaches the limit, so it is never cut within a step and comes
  // out slightly above 10 MB. The number `at` keeps the ids of items and calls distinct within a
  // log.
  for (let bytes = 0, at = 0; bytes < LOG_BYTES; at++) bytes += append(step(threadId, at))
}

await compare({
  what: `rebuilding the threads of ${(LOGS * LOG_BYTES) / 1e6} MB of logs, against decoding these as text`,
  // 200 MB a second.
  target: { ms: 1000 },
  ours: () =>
    timed(() => {
      for (const name of readdirSync(folder))
        replayLog(join(folder, name), cwd => fallbackExecutionConfig(cwd, '/'))
    }),
  baseline: () =>
    timed(() => {
      for (const name of readdirSync(folder)) readFileSync(join(folder, name), 'utf8')
    }),
})
rmSync(folder, { recursive: true })
