import { within } from '../../../node/within.ts'
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import type { PathResolver } from '../../paths/index.ts'

const CONNECTOR_PROBE_BUDGET_MS = 2000

/** What this machine offers at the moment when a task's thread starts. */
export interface HostState {
  settings: IpcSettings
  paths: PathResolver
  anyConnectorConnected: boolean
  canRenderDocuments: boolean
}

/** In doubt a task gets the connector tool, because it cannot be given later. */
export async function probeConnectors(anyConnected: Promise<boolean>): Promise<boolean> {
  const answer = await within(CONNECTOR_PROBE_BUDGET_MS, anyConnected).catch(() => null)
  return answer ?? true
}
