/*
 * Builds a tree of folders without permissions that holds a link to an outside folder, and checks
 * that `removeTree` deletes the tree but leaves the outside file's mode alone.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeTree } from './remove-tree.ts'

test('what is closed is removed too, and nothing that a link leads to changes', async () => {
  // Nothing is closed to root.
  if (process.getuid?.() === 0) {
    // Comes before the folders are made, so that they belong to the user who must reopen them.
    process.seteuid?.(65534)
    onTestFinished(() => process.seteuid?.(0))
  }
  const base = mkdtempSync(join(tmpdir(), 'orvo-remove-'))
  onTestFinished(() => rmSync(base, { recursive: true, force: true }))
  const [outside, tree, closed] = [join(base, 'outside'), join(base, 'tree'), join(base, 'closed')]
  mkdirSync(join(tree, 'a/b'), { recursive: true })
  mkdirSync(outside)
  writeFileSync(join(outside, 'id_rsa'), '', { mode: 0o400 })
  symlinkSync(outside, join(tree, 'a/b/link'))
  // Deepest first, because a closed parent would bar the way to its children. The empty name is
  // the tree itself.
  for (const folder of ['a/b', 'a', '']) chmodSync(join(tree, folder), 0)
  expect(await removeTree(tree)).toBe(true)

  // Nobody may remove this link, so the second attempt is made too.
  mkdirSync(closed)
  symlinkSync(outside, join(closed, 'link'))
  // Without write permission on the folder its entries cannot be removed, and `find` opens nothing
  // here, since the path it gets is a link.
  chmodSync(closed, 0o500)
  expect(await removeTree(join(closed, 'link'))).toBe(false)
  chmodSync(closed, 0o700)
  expect(statSync(join(outside, 'id_rsa')).mode & 0o777).toBe(0o400)
})
