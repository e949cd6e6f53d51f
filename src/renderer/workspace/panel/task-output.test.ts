import { expect, test } from 'vitest'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { outputOf, previewedFile, shownTab } from './task-output.ts'

const file = (id: string, status = 'completed') => ({ type: 'artifactCreated', status, artifact: { id } })
const edit = { type: 'fileChange' }
const output = (...items: object[]) => outputOf(items as ThreadItem[])

test.each([
  ['artifacts', [edit], 'results'],
  ['results', [file('a')], 'artifacts'],
  ['results', [file('a'), edit], 'results'],
  ['browser', [file('a'), edit], 'browser'],
  ['artifacts', [], 'browser'],
] as const)('the held tab %s with %j shows %s', (held, items, shown) => {
  expect(shownTab(held, output(...items))).toBe(shown)
})

test('the preview shows the chosen file once it is complete, else the newest complete one', () => {
  const files = output(file('old'), file('new'), file('growing', 'running'))
  const shown = ['old', 'growing', undefined].map(id => previewedFile(files, id)?.artifact.id)
  expect(shown).toEqual(['old', 'new', 'new'])
})
