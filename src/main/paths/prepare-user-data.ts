import { chmod, mkdir, rm } from 'node:fs/promises'
import type { PathResolver } from './path-resolver.ts'

/** Makes the folders of an accepted root. `shellRoot` is where the desktop shell will keep its own data. */
export async function prepareUserData(paths: PathResolver, shellRoot: string): Promise<void> {
  if (shellRoot !== paths.root) {
    throw new Error('userData path disagreement between bootstrap and PathResolver')
  }
  for (const folder of paths.managedDirectories) await mkdir(folder, { recursive: true, mode: 0o700 })
  // For a folder that was there already. Some file systems have no modes, which is no reason not to start.
  await chmod(paths.root, 0o700).catch(() => {})
  await rm(paths.runtimeDir, { recursive: true, force: true })
  await mkdir(paths.runtimeDir, { mode: 0o700 })
}
