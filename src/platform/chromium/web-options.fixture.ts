import { join } from 'node:path'
import type { WebOptions } from './web.ts'

/** For tests and benchmarks: no window, all that is stored in one folder, and nobody who listens. */
export function hiddenWeb(folder: string): WebOptions {
  const nothing = () => {}
  return {
    env: { ...process.env, ORVO_E2E_WINDOW_MODE: 'hidden', ORVO_E2E_DEBUG_PORT: '0' },
    cache: join(folder, 'cache'),
    packaged: false,
    version: '1.2.3',
    root: () => folder,
    holdsRoot: () => true,
    dumps: () => false,
    colorScheme: () => 'light dark',
    pageMade: nothing,
    windowsGone: nothing,
    activated: nothing,
    quit: nothing,
  }
}
