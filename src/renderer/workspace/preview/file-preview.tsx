/*
 * Loads one file's preview and its rendered pages in two queries, and draws a header, the body and
 * any error. Zoom, visible page and file actions are held here because the header and the body
 * both use them. The body waits for the first load of both queries, then needs only the preview's
 * data: without pages it still draws.
 */
import { useQuery } from '@tanstack/react-query'
import { memo, useState } from 'react'
import type { PagePreview } from '../../../shared/files.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { Skeleton } from '../../foundation/kit/feedback/skeleton.tsx'
import { procedureQuery } from '../../foundation/link/index.ts'
import { ArtifactPreviewBody } from './artifact-preview-body.tsx'
import { FileMenu, OpenButton } from './file-menu.tsx'
import { canHavePages, pageLabel } from './pages.ts'
import { useFileActions } from './use-file-actions.ts'
import { type Zoom, ZoomMenu } from './zoom-menu.tsx'

/**
 * One shared array, so that `pages` stays the same object from render to render while there is no
 * data.
 */
const NO_PAGES: PagePreview[] = []

interface FilePreviewProps {
  artifact: ArtifactRef
  conversationId: string
  cwd: string | undefined
}

/** One file under its header. Give it the file's id as key: size, page and failures are that file's. */
export const FilePreview = memo(function FilePreview({ artifact, conversationId, cwd }: FilePreviewProps) {
  const { name, format } = artifact
  const file = { conversationId, artifactId: artifact.id }
  const preview = useQuery(procedureQuery('artifacts.preview', file))
  // For a format without pages the query is disabled. A disabled query that has no data is not
  // loading, so it does not hold up the body.
  const rendered = useQuery({ ...procedureQuery('artifacts.pages', file), enabled: canHavePages(format) })
  const pages = rendered.data ?? NO_PAGES
  const actions = useFileActions(file)
  const [zoom, setZoom] = useState<Zoom>('fit')
  const [visiblePage, setVisiblePage] = useState(1)

  const recorded = preview.data?.verification?.renderedPages ?? 0
  // A docx with 12 recorded pages reads '12 pages' until they are drawn, then 'Page 1 of 12'. With
  // one page or none there is no label.
  const position = pageLabel(format, { drawn: pages.length, recorded, visible: visiblePage })
  // True only for a first load, so fetching again in the background does not replace the body with
  // the skeleton.
  const loading = preview.isLoading || rendered.isLoading
  // One error is shown at a time, the first in this order: a failed preview hides a failed save.
  // It appears under the body and does not replace it.
  const failure = [preview, rendered, actions.save, actions.reveal, actions.open].find(
    ({ error }) => error,
  )?.error

  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-0.5 border-b pr-2 pl-4">
        <div className="min-w-0 flex-1 pr-2">
          <h2 title={name} className="truncate font-medium text-ui">
            {name}
          </h2>
          {position && <p className="text-2xs text-muted-foreground tabular-nums">{position}</p>}
        </div>
        {(pages.length > 0 || format === 'markdown') && <ZoomMenu zoom={zoom} onChange={setZoom} />}
        <OpenButton name={name} actions={actions} />
        <FileMenu name={name} text={preview.data?.text} actions={actions} />
      </div>
      {loading && <Opening name={name} />}
      {!loading && preview.data && (
        <ArtifactPreviewBody
          preview={preview.data}
          pages={pages}
          cwd={cwd}
          zoom={zoom}
          actions={actions}
          visiblePage={visiblePage}
          onVisiblePage={setVisiblePage}
        />
      )}
      {!loading && !preview.data && (
        <p className="m-auto max-w-80 text-balance p-6 text-center text-muted-foreground text-ui">
          This file does not have a preview. Open it, or save a copy from the file menu.
        </p>
      )}
      {failure && (
        <p role="alert" className="wrap-anywhere select-text border-t px-4 py-2.5 text-destructive text-xs">
          {failure.message}
        </p>
      )}
    </>
  )
})

/**
 * The hidden text tells a screen reader which file is opening; the two placeholder pages show only
 * that something is.
 */
function Opening({ name }: { name: string }) {
  return (
    <div role="status" aria-busy className="min-h-0 flex-1 space-y-4 overflow-hidden p-4">
      <span className="sr-only">{`Opening ${name}…`}</span>
      <Skeleton className="aspect-[8.5/11] h-auto rounded-md" />
      <Skeleton className="aspect-[8.5/11] h-auto rounded-md" />
    </div>
  )
}
