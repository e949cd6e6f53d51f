/*
 * Checks the limits that a turn puts on tool calls and on their results. The first test runs one
 * step of three calls and reads the message added to the history. The second feeds one result
 * maker in sequence, so each expectation depends on the bytes spent by those before it.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ArtifactMarker } from '../../shared/tasks/message-parts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { boundedResults, toolCalls } from './tool-calls.ts'

test('a wait is refused once the turn is about to end, so that the model can still say where things stand', async () => {
  const { state, turn, store, remove } = threadFixture()
  onTestFinished(remove)
  let left = 100_000
  // Only a call that really runs takes time. The first starts with 100,000 ms and leaves 70,000,
  // below the 90,000 that a wait needs, so the other two are refused.
  const executeTool = async () => {
    left -= 30_000
    return { success: true, text: 'timed_out' }
  }
  const controller = new AbortController()
  const run = {
    state,
    turn,
    input: [],
    context: {},
    running: {
      turnId: turn.id,
      controller,
      done: Promise.resolve(),
      steering: [],
      acceptingSteer: true,
      awaitsPerson: false,
    },
    signal: controller.signal,
    timeLeft: () => left,
  }
  const uses = ['a', 'b', 'c'].map(id => ({ id, name: 'wait_task', input: {} }))
  await toolCalls({ store, executeTool }, run)(uses, [])
  const why = 'The turn is about to end, so there is no time to wait. Say where things stand.'
  expect(state.providerMessages.at(-1)?.content).toMatchObject(
    ['timed_out', why, why].map(content => ({ content })),
  )
})

test('the results of a turn share one MiB, of which the end of a long text is kept, and short ones always pass', () => {
  const resultBlock = boundedResults()
  const result = (text: string, providerContent?: ArtifactMarker[]) =>
    resultBlock({ id: 'call', name: 'read_file', input: {} }, { success: true, text, providerContent })
  const file = { type: 'ostrel_artifact', artifact: { name: 'page.png' } } as ArtifactMarker
  const size = 1024 * 1024

  // The replacement for the empty text is not counted, only the bytes of the file's JSON are.
  expect(result('', [file]).content).toEqual([{ type: 'text', text: 'Artifact created.' }, file])
  expect(result('x'.repeat(size / 2)).content).toHaveLength(size / 2)
  const cut = result(`${'x'.repeat(size / 2)}end`).content
  expect(cut).toMatch(/^\[… earlier output truncated …\]\nx+end$/)
  // What is left is half the limit less the file's JSON. The marker line comes on top of that, so
  // the limit is now overspent.
  expect(String(cut).split('\n')[1]).toHaveLength(size / 2 - JSON.stringify([file]).length)

  const short = 'x'.repeat(1000)
  expect(result(short, [file])).toEqual({
    type: 'tool_result',
    tool_use_id: 'call',
    content: [{ type: 'text', text: short }, file],
    is_error: false,
  })
  // With nothing left, 1000 bytes still pass: of these 1003, the first three are cut.
  expect(result(`${short}end`).content).toMatch(/^\[… earlier output truncated …\]\nx{997}end$/)
})
