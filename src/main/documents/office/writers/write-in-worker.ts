import { errMessage } from '../../../../shared/err-message.ts'
import { errorCode } from '../../file-access.ts'
import { runInWorker } from '../../worker/run-in-worker.ts'
import { OfficeGenerationError } from '../office-error.ts'
import { type Limits, withinLimits } from '../operation-deadline.ts'
import type { CheckedPackage, PackageJob } from './write-package.ts'

/** `writePackage` in a thread of its own, which a cancellation or the time limit ends at once. */
export async function writeInWorker(job: PackageJob, limits: Limits): Promise<CheckedPackage> {
  const { default: script } = await import('./package-worker.ts?worker-script')
  try {
    return await withinLimits(limits, signal => runInWorker<CheckedPackage>(script, job, signal))
  } catch (error) {
    // An error loses its class on the way out of the thread.
    if (errorCode(error) === 'invalid_ooxml')
      throw new OfficeGenerationError('invalid_ooxml', errMessage(error))
    throw error
  }
}
