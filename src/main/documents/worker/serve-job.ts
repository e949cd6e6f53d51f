import { parentPort, workerData } from 'node:worker_threads'
import { errMessage } from '../../../shared/err-message.ts'
import { errorCode } from '../file-access.ts'

export type JobOutcome<Output> = { ok: true; output: Output } | { ok: false; message: string; code?: string }

/** The worker's end of `runInWorker`: does the job on the input it was started with, and answers once. */
export async function serveJob<Input, Output>(
  job: (input: Input) => Output | Promise<Output>,
): Promise<void> {
  let outcome: JobOutcome<Output>
  try {
    outcome = { ok: true, output: await job(workerData) }
  } catch (error) {
    outcome = { ok: false, message: errMessage(error), code: errorCode(error) }
  }
  parentPort?.postMessage(outcome)
}
