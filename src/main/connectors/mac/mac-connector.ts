import { CONNECTOR_LABELS, type ConnectorStatus, type MacAppId } from '../../../shared/connections.ts'
import { ConnectorError, ConnectorUnavailableError } from '../connector-error.ts'
import type { ConnectorInvokeRequest } from '../contract.ts'
import { text } from '../inputs/fields.ts'
import { type Operation, TableAdapter } from '../operation-table.ts'
import { AutomationError, appInstalled, isMac, type JxaRun, runJxa } from './automation.ts'

/** Runs a fixed script on inputs, which it gets as texts; an absent one as the empty text. */
type RunScript = (script: string, ...args: (string | number | boolean | undefined)[]) => Promise<unknown>

export type MacOperation = Operation<RunScript>

/** The exact name of a calendar, a mailbox or a list of reminders. */
export const CONTAINER_NAME = text(1, 200)

/** All that tells one Mac connector from another. */
export interface MacApp {
  id: MacAppId
  scopes: readonly string[]
  operations: readonly MacOperation[]
}

export interface MacConnectorOptions {
  run?: (run: JxaRun) => Promise<unknown>
  probe?: typeof appInstalled
  platform?: typeof isMac
}

/**
 * A connector to an app of the Mac. "Connected" says only that the app is there: whether macOS lets us control it is
 * learnt when a script runs.
 */
export class MacConnector extends TableAdapter<RunScript> {
  readonly #scopes: readonly string[]
  readonly #probe: typeof appInstalled
  readonly #onMac: typeof isMac
  #installed: boolean | undefined

  constructor(app: MacApp, { run = runJxa, probe = appInstalled, platform = isMac }: MacConnectorOptions) {
    super({ id: app.id, label: CONNECTOR_LABELS[app.id] }, app.operations, (script, ...args) =>
      run({ script, args: args.map(arg => String(arg ?? '')) }),
    )
    this.#scopes = app.scopes
    this.#probe = probe
    this.#onMac = platform
  }

  async status(): Promise<ConnectorStatus> {
    const { id, label } = this
    const reason = this.#whyUnavailable()
    if (reason) return { id, label, state: 'unavailable', scopes: [], reason }
    return { id, label, state: 'connected', scopes: [...this.#scopes] }
  }

  override async invoke(request: ConnectorInvokeRequest): Promise<unknown> {
    const reason = this.#whyUnavailable()
    if (reason) throw new ConnectorUnavailableError(this.id, reason)
    try {
      return await super.invoke(request)
    } catch (error) {
      if (!(error instanceof AutomationError)) throw error
      throw error.kind === 'denied' || error.kind === 'missing-app'
        ? new ConnectorUnavailableError(this.id, error.message)
        : new ConnectorError('AUTOMATION_FAILED', error.message, {
            mayHaveTakenEffect: error.kind === 'timeout',
          })
    }
  }

  /** There is no credential to remove; the app is looked for again. */
  async revoke(): Promise<void> {
    this.#installed = undefined
  }

  #whyUnavailable(): string | null {
    const { label } = this
    if (!this.#onMac()) return `${label} automation is only available on macOS.`
    // The app's bundle has the name that the person knows.
    this.#installed ??= this.#probe([`/System/Applications/${label}.app`, `/Applications/${label}.app`])
    return this.#installed ? null : `${label} is not installed on this Mac.`
  }
}
