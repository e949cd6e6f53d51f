import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/**
 * An empty folder that is removed with the test or, given `afterAll`, with the file. Make it first: hooks run in
 * reverse, so that what works in it has ended by then.
 */
export function tempFolder(atEnd: (remove: () => void) => void = onTestFinished): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-home-')))
  // A killed engine's helpers may still be writing.
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  return folder
}
