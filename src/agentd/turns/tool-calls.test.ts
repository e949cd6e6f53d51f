import { expect, test } from 'vitest'
import type { ArtifactMarker } from '../../shared/tasks/message-parts.ts'
import { boundedResults } from './tool-calls.ts'

test('the results of a turn share one MiB, of which the end of a long text is kept, and short ones always pass', () => {
  const resultBlock = boundedResults()
  const result = (text: string, providerContent?: ArtifactMarker[]) =>
    resultBlock({ id: 'call', name: 'read_file', input: {} }, { success: true, text, providerContent })
  const file = { type: 'ostrel_artifact', artifact: { name: 'page.png' } } as ArtifactMarker
  const size = 1024 * 1024

  expect(result('', [file]).content).toEqual([{ type: 'text', text: 'Artifact created.' }, file])
  expect(result('x'.repeat(size / 2)).content).toHaveLength(size / 2)
  const cut = result(`${'x'.repeat(size / 2)}end`).content
  expect(cut).toMatch(/^\[… earlier output truncated …\]\nx+end$/)
  expect(String(cut).split('\n')[1]).toHaveLength(size / 2 - JSON.stringify([file]).length)

  const short = 'x'.repeat(1000)
  expect(result(short, [file])).toEqual({
    type: 'tool_result',
    tool_use_id: 'call',
    content: [{ type: 'text', text: short }, file],
    is_error: false,
  })
  expect(result(`${short}end`).content).toMatch(/^\[… earlier output truncated …\]\nx{997}end$/)
})
