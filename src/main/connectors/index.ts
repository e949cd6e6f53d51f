import type { Connectors, ConnectorsOptions } from './create-connectors.ts'

export type LoadConnectors = () => Promise<Connectors>

/** The adapters and their schemas are read from disk and built at the first use, so that no start pays for them. */
export function lazyConnectors(options: ConnectorsOptions): LoadConnectors {
  let loaded: Promise<Connectors> | undefined
  return () => {
    loaded ??= import('./create-connectors.ts').then(({ createConnectors }) => createConnectors(options))
    return loaded
  }
}

/** Whether a new task should be given the connector tool. In doubt it is: a task's tools never change. */
export async function anyConnectorConnected(load: LoadConnectors): Promise<boolean> {
  try {
    const { registry } = await load()
    return (await registry.statuses()).some(({ state }) => state === 'connected')
  } catch {
    return true
  }
}
