import { build } from './build.ts'
import { createWeb } from './chromium/web.ts'
import type { Platform } from './contract.ts'
import { setLog } from './log.ts'
import { AppLife } from './node/app.ts'
import { watchPower } from './node/power.ts'
import { keyStore } from './node/secrets/key-store.ts'
import { sealing } from './node/secrets/sealing.ts'
import { systemOpener } from './node/system-opener.ts'
import { systemPaths } from './node/system-paths.ts'
import { followTimeZone } from './node/time-zone.ts'
import { updates } from './node/updates/update.ts'
import { utilityHost } from './node/utility.ts'

export type * from './contract.ts'

followTimeZone()
const paths = systemPaths(process.env)
const utility = utilityHost()

const app: AppLife = new AppLife({
  build,
  paths,
  engineVersion: () => web.engines.version,
  windowsMayClose: () => web.windowsMayClose(),
  endEngines: () => web.engines.endAll(),
  killUtilities: () => utility.killAll(),
})

const web = createWeb({
  env: process.env,
  cache: paths.cache,
  packaged: build.packaged,
  version: build.version,
  root: () => app.root,
  holdsRoot: () => app.holdsRoot,
  dumps: () => app.dumps,
  colorScheme: () => app.colorScheme,
  pageMade: page => app.raise('page-made', { page }),
  windowsGone: () => app.raise('windows-gone', {}),
  activated: () => app.raise('activated', {}),
  quit: () => app.quit(),
})

// Whoever starts Orvo again may not see the box that waits for them.
app.on('second-start', () => void web.engines.reopenLoneDialog())

/** The machine and the desktop, as the main process sees them. */
export const platform: Platform = {
  app,
  windows: web.windows,
  profiles: web.profiles,
  scheme: web.scheme,
  messages: web.messages,
  ...web.desktop,
  outside: systemOpener({ engine: () => web.engines.program }),
  power: watchPower(),
  secrets: sealing(keyStore(paths.secretKey, build.packaged, process.env)),
  utility,
  updates: updates({ build, env: process.env, cache: paths.cache, quit: () => app.quit() }),
  setLog,
}
