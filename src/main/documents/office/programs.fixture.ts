import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { scratchFolder } from '../scratch-folder.fixture.ts'

/** Programs in their usual places on a Mac are found before the PATH is searched, so there they cannot be replaced. */
export const CANNOT_REPLACE_PROGRAMS = [
  '/Applications/LibreOffice.app',
  '/opt/homebrew',
  '/usr/local/bin/soffice',
].some(existsSync)

/** For one test, these shell scripts are the only programs on the PATH. Returns their folder. */
export function onlyPrograms(scripts: { soffice?: string; pdftoppm?: string }): string {
  const { root, write } = scratchFolder()
  for (const [name, script] of Object.entries(scripts)) {
    chmodSync(write(name, `#!/bin/sh\nPATH=/usr/bin:/bin\n${script}\n`), 0o755)
  }
  vi.stubEnv('PATH', root)
  onTestFinished(() => void vi.unstubAllEnvs())
  return root
}

/** A script that tells its version when asked, and otherwise does `work`. */
export const working = (work: string): string => `if [ $# = 1 ]; then echo 1.0; exit; fi\n${work}`

/** For `soffice`, whose working folder holds the output folders. */
export const printsPdf = (pages: number): string =>
  working(
    `{ echo %PDF-1.7; yes '<</Type/Page/Parent 1 0 R>>' | head -n ${pages}; echo %%EOF; } > converted/source.pdf`,
  )

/** For `pdftoppm`: the header of a square image under each number, filled up to `bytes`. */
export function drawsPages(numbers: string, { pixels = 200, bytes = 100 } = {}): string {
  const side = `\\0\\0\\0\\${pixels.toString(8)}`
  const header = `\\211PNG\\r\\n\\032\\n\\0\\0\\0\\015IHDR${side}${side}`
  return working(
    `for n in ${numbers}; do { printf '${header}'; head -c ${bytes} /dev/zero; } > raster/page-$n.png; done`,
  )
}

/** A converter that never ends. `started` is true once it runs. */
export function hangingConverter(): { started: () => boolean } {
  const folder = onlyPrograms({ soffice: working('touch "$0.started"; sleep 600'), pdftoppm: working('') })
  return { started: () => existsSync(join(folder, 'soffice.started')) }
}
