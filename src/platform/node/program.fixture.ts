import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { pageScripts } from '../../../scripts/page-script.mjs'

/** A folder for programs that tests run as processes of their own. Their code imports from `src/platform`. */
export function programs() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-programs-'))
  symlinkSync(join(import.meta.dirname, '../../../node_modules'), join(folder, 'node_modules'))
  return {
    folder,
    /** Returns the program's file. */
    async write(name: string, code: string): Promise<string> {
      const outfile = join(folder, `${name}.mjs`)
      await build({
        stdin: { contents: code, resolveDir: join(import.meta.dirname, '..'), loader: 'ts' },
        bundle: true,
        platform: 'node',
        format: 'esm',
        external: ['better-sqlite3'],
        plugins: [pageScripts],
        outfile,
      })
      return outfile
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}
