import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'

/** A folder that lasts for one test. `write` makes a file in it, with the folders above, and returns its path. */
export function scratchFolder() {
  const root = mkdtempSync(join(tmpdir(), 'orvo-test-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  return {
    root,
    write(name: string, content: string | Uint8Array = ''): string {
      const path = join(root, name)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, content)
      return path
    },
  }
}
