import { extname } from 'node:path'
import { runInWorker } from '../worker/run-in-worker.ts'
import { type OfficeText, officeKindFor } from './office-kind.ts'

/** The words of an Office file, read off the main thread. Undefined when its name is not that of one. */
export async function officeTextOf(name: string, bytes: Uint8Array): Promise<string | undefined> {
  const kind = officeKindFor(extname(name))
  if (!kind) return undefined
  const { default: script } = await import('./extraction-worker.ts?worker-script')
  return (await runInWorker<OfficeText>(script, { bytes, kind })).text
}
