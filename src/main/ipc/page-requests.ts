/*
 * Answers the page's requests to import dropped files and to copy text. Each request passes the
 * same steps: the guard given as handleInvoke, a schema check, then the work itself, with a failed
 * check turned into readable text. Dropped files must also be known to the page that names them.
 */
import { isAbsolute } from 'node:path'
import * as z from 'zod'
import type { Clipboard, Page } from '../../platform/contract.ts'
import {
  IMPORT_FILES_CHANNEL,
  MAX_COPIED_CHARS,
  MAX_DROPPED_FILES,
  WRITE_TEXT_CHANNEL,
} from '../../shared/ipc/page-bridge.ts'
import type { HandleInvoke } from '../windows/index.ts'
import { Id } from './input-schemas.ts'
import { describeChecks } from './procedure-error.ts'
import type { ArtifactsService } from './services.ts'

const droppedPath = z.string().min(1).max(4096).refine(isAbsolute, 'Dropped file paths must be absolute.')
/**
 * At least one path is required: the later test that every path was dropped would hold for an
 * empty list.
 */
const DroppedFiles = z.object({
  conversationId: Id,
  paths: z.array(droppedPath).min(1).max(MAX_DROPPED_FILES),
})
const CopiedText = z.object({ text: z.string().max(MAX_COPIED_CHARS) })

/** Handles dropped files and copied text, which bypass the procedures; returns the function that stops it. */
export function handlePageRequests(options: {
  handleInvoke: HandleInvoke
  importDroppedFiles: ArtifactsService['importDroppedFiles']
  writeText: Clipboard['writeText']
}): () => void {
  function answer<T>(
    channel: string,
    schema: z.ZodType<T>,
    work: (payload: T, page: Page) => unknown,
  ): () => void {
    // The work gets the parsed data and not the raw payload, so fields that the schema does not
    // name never reach it.
    return options.handleInvoke(channel, (payload, page) => {
      const { data, error } = schema.safeParse(payload)
      if (error) throw new Error(describeChecks(error))
      return work(data, page)
    })
  }
  const unsubscribes = [
    answer(IMPORT_FILES_CHANNEL, DroppedFiles, (dropped, page) => {
      // A script that got into the interface could name any file of the person.
      if (!dropped.paths.every(path => page.hasFile(path)))
        throw new Error('Those files were not dropped here.')
      // A single path that was not dropped refuses the whole list before this point, so nothing of
      // it is imported.
      return options.importDroppedFiles(dropped)
    }),
    answer(WRITE_TEXT_CHANNEL, CopiedText, ({ text }) => options.writeText(text)),
  ]
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe()
  }
}
