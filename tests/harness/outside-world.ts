import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/**
 * A home folder for one test, with the environment that keeps an application started in it away from the world:
 * what it would open in a browser or another program is only noted, and each origin of `reroutes` is asked at the
 * loopback origin given for it.
 */
export function standInWorld(reroutes: Record<string, string> = {}) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-home-')))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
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
