import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findEngines } from '../../src/platform/chromium/engines/find-engines.mjs'
import { tempFolder } from './temp-folder.ts'

/**
 * A home folder, with the environment that keeps an application started in it away from the world:
 * what it would open in a browser or another program is only noted, and each origin of `reroutes` is asked at the
 * loopback origin given for it.
 */
export function standInWorld(reroutes: Record<string, string> = {}, home = tempFolder()) {
  const notes = join(home, 'opened')
  mkdirSync(join(home, 'bin'))
  for (const opener of ['xdg-open', 'open']) {
    writeFileSync(join(home, 'bin', opener), `#!/bin/sh\necho "$1" >> '${notes}'\n`, { mode: 0o755 })
  }
  writeFileSync(
    join(home, 'reroute.cjs'),
    `const { fetch } = globalThis
    const reroutes = ${JSON.stringify(reroutes)}
    globalThis.fetch = (url, init) => fetch(String(url).replace(/^https:..[^/]+/, origin => reroutes[origin] ?? origin), init)`,
  )
  return {
    home,
    env: { PATH: `${home}/bin:${process.env.PATH}`, NODE_OPTIONS: `--require "${home}/reroute.cjs"` },
    /** The addresses and paths that were opened so far. */
    opened: (): string[] => (existsSync(notes) ? readFileSync(notes, 'utf8').trim().split('\n') : []),
  }
}

/** Writes a script for `ORVO_BROWSER` that gives the interface's engine one more flag, and no task's. */
export function browserWithFlag(home: string, flag: string): string {
  const file = join(home, 'browser')
  const script = `#!/bin/sh
case "$*" in *Partitions/orvo-app*) set -- "$@" ${flag} ;; esac
exec '${findEngines(process.env)[0]}' "$@"
`
  writeFileSync(file, script, { mode: 0o755 })
  return file
}
