import { Worker } from 'node:worker_threads'
import type { JobOutcome } from './serve-job.ts'

/**
 * Runs one job in a thread of its own, so that the window keeps answering and the job can be ended at any point.
 *
 * `script` is the text of a module that calls `serveJob`, imported with "?worker-script": text needs no path, so it is
 * found alike in tests, in `dist` and in a packaged build. Import it on first use, for it holds all that the job needs.
 * Input and answer are copied; a Buffer arrives as a plain Uint8Array. A failure keeps its message and its `code`.
 */
export async function runInWorker<Output>(
  script: string,
  input: unknown,
  signal?: AbortSignal,
): Promise<Output> {
  signal?.throwIfAborted()
  const worker = new Worker(script, { eval: true, workerData: input, execArgv: [] })
  const done = new AbortController()
  try {
    const outcome = await new Promise<JobOutcome<Output>>((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('The worker thread ended without an answer.')))
      signal?.addEventListener('abort', () => reject(signal.reason), { signal: done.signal })
    })
    if (outcome.ok) return outcome.output
    throw Object.assign(new Error(outcome.message), outcome.code === undefined ? {} : { code: outcome.code })
  } finally {
    done.abort()
    void worker.terminate()
  }
}
