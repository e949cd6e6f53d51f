/*
 * Starts the built daemon as a process and talks to it in raw JSON-RPC frames, without the
 * application's client. Each call of startAgentd uses a fresh folder as working directory and
 * collects the parsed answers and the text on stderr. Frames are posted without waiting, and the
 * test then waits for the next answer or for the process to end.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { utilityHost } from '../../src/platform/node/utility.ts'
import { AGENTD } from '../harness/built-files.ts'
import { tempFolder } from '../harness/temp-folder.ts'

function startAgentd(prepare: (folder: string) => void = () => {}) {
  const folder = tempFolder()
  // This runs before the launch, so a test can put obstacles in the daemon's way.
  prepare(folder)
  const agentd = utilityHost().start(AGENTD, { cwd: folder, env: {}, title: 'agentd' })
  onTestFinished(() => void agentd.kill())
  const answers: unknown[] = []
  // Each message wakes the oldest waiter. One that arrives while nobody waits wakes no one later,
  // so answered has to be called right after posting, with no await between.
  const waiting: (() => void)[] = []
  agentd.on('message', text => {
    answers.push(JSON.parse(text))
    waiting.shift()?.()
  })
  let complaints = ''
  agentd.stderr.setEncoding('utf8').on('data', text => {
    complaints += text
  })
  const ended = new Promise(resolve => agentd.once('ended', resolve))
  const answered = () => new Promise<void>(resolve => waiting.push(resolve))
  // The text is handed out through a function because the string is replaced as it grows, and a
  // plain property would stay empty.
  return { agentd, folder, answers, answered, ended, complaints: () => complaints }
}
const request = (id: number, method: string, params = {}) =>
  JSON.stringify({ jsonrpc: '2.0', id, method, params })

test('the daemon introduces itself, keeps its folders private and ends when asked', async () => {
  const { agentd, folder, answers, ended, complaints } = startAgentd()
  agentd.post(request(1, 'initialize', { capabilities: { approvals: 'client' } }))
  // A notification has no id and gets no answer, so three frames bring two answers.
  agentd.post('{"jsonrpc":"2.0","method":"initialized","params":{}}')
  agentd.post(request(2, 'shutdown'))
  expect(await ended).toEqual({ code: 0 })
  expect(answers).toEqual([
    {
      jsonrpc: '2.0',
      id: 1,
      result: {
        protocolVersion: '2.0',
        models: [
          { tier: 'lite', label: 'Lite' },
          { tier: 'auto', label: 'Auto' },
          { tier: 'pro', label: 'Pro' },
        ],
        features: { programmaticToolCalling: true, subagents: false, compaction: true },
      },
    },
    { jsonrpc: '2.0', id: 2, result: null },
  ])
  expect(complaints()).toBe('')
  for (const name of ['.orvo-rollouts', 'runtime-state']) {
    // The mask drops the file type from the mode. What remains gives the owner full access and
    // everybody else none.
    expect(statSync(join(folder, name)).mode & 0o777).toBe(0o700)
  }
})

test('what it cannot read does not keep it from reading the rest', async () => {
  const { agentd, answers, answered, complaints } = startAgentd()
  const filler = (bytes: number) => ({ capabilities: {}, filler: 'x'.repeat(bytes) })
  agentd.post('no frame at all')
  // The limit of 16777216 bytes is 16 * 1024 * 1024. The frame of 64 MiB is over it and dropped,
  // while the one of 15 MiB leaves room for the JSON around the filler and is answered.
  agentd.post(request(1, 'initialize', filler(64 * 1024 * 1024)))
  agentd.post(request(2, 'initialize', filler(15 * 1024 * 1024)))
  await answered()
  expect(answers).toMatchObject([{ id: 2, result: { protocolVersion: '2.0' } }])
  expect(complaints()).toBe(
    '[agentd:warn] dropping malformed frame: not valid JSON\n' +
      '[agentd:warn] dropping malformed frame: frame exceeds 16777216 bytes\n',
  )
})

test('a list of old processes that cannot be written does not keep it from starting', async () => {
  const { agentd, answers, answered, complaints } = startAgentd(folder =>
    mkdirSync(join(folder, 'runtime-state/process-groups.json'), { recursive: true }),
  )
  agentd.post(request(1, 'initialize'))
  await answered()
  expect(answers).toMatchObject([{ id: 1, result: { protocolVersion: '2.0' } }])
  expect(complaints()).toMatch(/^\[agentd:error\] E/)
})

test('started by hand it says how it wants to be started', () => {
  // Node runs the program directly here, without the parent that utilityHost provides. It has to
  // exit by itself, or spawnSync would not return.
  const { status, stderr } = spawnSync(process.execPath, [AGENTD], { encoding: 'utf8' })
  expect(status).toBe(1)
  expect(stderr).toContain('agentd must run as a utility process of the desktop shell.')
})
