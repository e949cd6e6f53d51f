export { loadUpdateClient } from './load-update-client.ts'
export { type BusyVerdict, UpdaterService } from './updater-service.ts'
