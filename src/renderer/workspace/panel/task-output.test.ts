/*
 * Checks which tab the panel shows and which file it previews for a given list of items. The
 * helpers build bare objects with little more than the fields being read, and cast them to
 * ThreadItem on the way into outputOf.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { outputOf, previewedFile, shownTab } from './task-output.ts'

/**
 * The name is the id up to its first space, so 'offer 1' and 'offer 2' are two versions of one
 * name.
 */
const file = (id: string, status = 'completed', createdAt = 0) => ({
  type: 'artifactCreated',
  status,
  createdAt,
  artifact: { id, name: id.split(' ')[0] },
})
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
  const choices = [{ artifactId: 'old', chosenAt: 1 }, { artifactId: 'growing', chosenAt: 1 }, undefined]
  expect(choices.map(choice => previewedFile(files, choice)?.artifact.id)).toEqual(['old', 'new', 'new'])
})

test('the chosen file gives way to what is made under its name later, and to nothing else', () => {
  const versions = ['offer 1', 'offer 2', 'offer 3', 'letter'].map((id, at) => file(id, 'completed', at))
  const files = output(...versions, file('offer 4', 'failed', 4))
  // Offer 3 was made at 2. It is later than a choice made at 0 or 1 and takes over, but not later
  // than one made at 2, so there offer 1 stays.
  const shown = [0, 1, 2].map(chosenAt => previewedFile(files, { artifactId: 'offer 1', chosenAt }))
  expect(shown.map(item => item?.artifact.id)).toEqual(['offer 3', 'offer 3', 'offer 1'])
})
