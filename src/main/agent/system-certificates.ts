import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { createLogger } from '../log/index.ts'

/** What Node.js can do only from 22.19, and 24.5, on. */
interface CertificateStore {
  getCACertificates(): string[]
  setDefaultCACertificates?(certificates: string[]): void
}

/** The daemon waits no longer than three minutes for the first word of an answer. */
const TIMEOUT_MS = 120_000
const PRINT_SYSTEM_CERTIFICATES = "JSON.stringify(require('node:tls').getCACertificates('system'))"

const log = createLogger('network')

let trusted: Promise<void> | undefined

/**
 * Has Node.js trust what the system trusts, such as the certificate with which a company signs the secure connections
 * that it looks into. Where that cannot be had, all stays as it is.
 */
export function trustSystemCertificates(): Promise<void> {
  trusted ??= addSystemCertificates().catch(error => log.error('network.certificates_not_read', error))
  return trusted
}

async function addSystemCertificates(): Promise<void> {
  // Imported late, to keep the start fast.
  const tls = (await import('node:tls')) as unknown as CertificateStore
  if (!tls.setDefaultCACertificates) return
  // Some Macs take 5 to 45 seconds to read them. A process of its own holds up neither the window nor a quit, which would
  // wait for a thread.
  const { stdout } = await promisify(execFile)(process.execPath, ['--print', PRINT_SYSTEM_CERTIFICATES], {
    maxBuffer: Number.POSITIVE_INFINITY,
    timeout: TIMEOUT_MS,
  })
  tls.setDefaultCACertificates([...tls.getCACertificates(), ...JSON.parse(stdout)])
}
