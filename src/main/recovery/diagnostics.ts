/*
 * Gathers build, platform and failure facts into one indented JSON text. Everything but the
 * application and its channel is optional, so the same report serves a failed start and a running
 * application.
 */
import type { App } from '../../platform/contract.ts'
import { BRAND } from '../../shared/brand.ts'
import type { ReleaseChannel } from '../../shared/settings/settings.ts'
import { serializeError } from '../log/index.ts'
import type { BootLedger } from './boot-ledger.ts'

/** The report a person sends to support. A running application has only its channel to tell. */
export function buildDiagnostics(
  app: Pick<App, 'version' | 'versions' | 'packaged'>,
  known: { channel: ReleaseChannel; phase?: string; code?: string; ledger?: BootLedger; error?: unknown },
): string {
  const ledger = known.ledger?.snapshot
  // Absent values become null because JSON.stringify would drop undefined ones, and the report
  // keeps the same keys in every case.
  const report = {
    product: BRAND.name,
    version: app.version,
    shellVersion: app.versions.shell,
    engineVersion: app.versions.engine,
    runtimeVersion: app.versions.runtime,
    platform: process.platform,
    arch: process.arch,
    packaged: app.packaged,
    channel: known.channel,
    phase: known.phase ?? null,
    code: known.code ?? null,
    consecutiveFailures: ledger?.consecutiveFailures ?? null,
    lastGoodVersion: ledger?.lastGoodVersion ?? null,
    error: known.error === undefined ? null : serializeError(known.error),
  }
  return JSON.stringify(report, null, 2)
}
