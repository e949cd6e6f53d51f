import { resolve } from 'node:path'

// The build puts values in place of these names; under the tests, where nothing is built, they do not exist.
declare const __ORVO_PACKAGED__: boolean | undefined
declare const __ORVO_VERSION__: string | undefined
declare const __ORVO_UPDATE_KEY__: string | undefined

/** What is fixed when the application is built, so that no environment can change it. */
export const build = {
  packaged: typeof __ORVO_PACKAGED__ === 'undefined' ? false : __ORVO_PACKAGED__,
  version: typeof __ORVO_VERSION__ === 'undefined' ? '0.0.0' : __ORVO_VERSION__,
  /** The public key of updates, or "" when the build has none. */
  updateKey: typeof __ORVO_UPDATE_KEY__ === 'undefined' ? '' : __ORVO_UPDATE_KEY__,
  /** The application's own folder, two above `dist/main` as it is above this file. */
  folder: resolve(import.meta.dirname, '../..'),
}
