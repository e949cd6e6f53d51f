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

export async function anyConnectorConnected(load: LoadConnectors): Promise<boolean> {
  const { registry } = await load()
  return (await registry.statuses()).some(({ state }) => state === 'connected')
}
