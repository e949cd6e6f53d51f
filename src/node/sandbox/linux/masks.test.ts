import { expect, test } from 'vitest'
import { withScratchFolder } from '../scratch-folder.ts'
import { maskingOf } from './masks.ts'

test('where AppArmor lets nothing but bwrap mount, bwrap lays all masks itself', async () => {
  const hidden = Array.from({ length: 100 }, (_, key) => ({
    path: `/w/${key}.pem`,
    isFolder: false,
    size: 0,
    modifiedAt: 0,
  }))
  const command = ['/bin/true']
  const { starting } = await withScratchFolder(scratch => maskingOf(hidden, scratch, true))
  expect(starting(command)).toEqual(command)
})
