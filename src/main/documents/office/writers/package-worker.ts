/*
 * Serves writePackage as a worker's job as soon as it loads.
 */
import { serveJob } from '../../worker/serve-job.ts'
import { writePackage } from './write-package.ts'

void serveJob(writePackage)
