/*
 * Passes the interface's update calls straight to the updater; here only `state` is made into a
 * promise.
 */
import type { UpdatesService } from '../../ipc/services.ts'
import type { UpdaterService } from '../../updater/index.ts'

export const updatesFacade = (updater: UpdaterService): UpdatesService => ({
  state: async () => updater.state(),
  check: () => updater.check(),
  installNow: () => updater.installNow(),
  onState: listener => updater.watch(listener),
})
