/*
 * Answers a worker's job by running extractOfficeText on the bytes and kind received.
 */
import { serveJob } from '../worker/serve-job.ts'
import { extractOfficeText } from './extract-office-text.ts'
import type { OfficeKind } from './office-kind.ts'

void serveJob(({ bytes, kind }: { bytes: Uint8Array; kind: OfficeKind }) => extractOfficeText(bytes, kind))
