/*
 * Draws a file's pages twice over: as a column of full images and as a strip of thumbnail buttons.
 * Neither component holds state; the zoom, the current page and the way to another page come in as
 * props.
 */
import type { PagePreview } from '../../../shared/files.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { keepInView } from '../../foundation/keep-in-view.ts'
import { pageWord } from './pages.ts'
import type { Zoom } from './zoom-menu.tsx'

interface PagesProps {
  artifact: ArtifactRef
  pages: PagePreview[]
}

export function RenderedPages({ artifact, pages, zoom }: PagesProps & { zoom: Zoom }) {
  // Zoom is 'fit' or a factor: a page 800 wide at 1.5 is drawn 1200 pixels wide. The figure then
  // takes its image's width and may outgrow the scroller, while 'fit' ties both to the space there
  // is.
  return pages.map(({ page, width, height, dataUrl }) => (
    <figure
      key={page}
      data-page={page}
      className="mx-auto px-4 pt-4 last:pb-4"
      style={{ width: zoom === 'fit' ? '100%' : 'max-content' }}
    >
      <img
        src={dataUrl}
        alt={`Rendered page ${page} of ${artifact.name}`}
        width={width}
        height={height}
        className="max-w-none rounded-xs bg-white shadow-sm"
        style={{ width: zoom === 'fit' ? '100%' : Math.round(width * zoom) }}
      />
      {pages.length > 1 && (
        <figcaption className="pt-1.5 text-center text-2xs text-muted-foreground">
          {pageWord(artifact.format)} {page}
        </figcaption>
      )}
    </figure>
  ))
}

/**
 * Only the current page's button has the keepInView ref. React calls a ref when it is attached, so
 * the helper runs for each button as it becomes current. The images have an empty alt because the
 * buttons already carry a label.
 */
export function PageThumbnails(props: PagesProps & { current: number; onGoTo: (page: number) => void }) {
  const { artifact, pages, current, onGoTo } = props
  return (
    <nav
      aria-label={`${artifact.name} pages`}
      className="w-20 shrink-0 scroll-py-4 space-y-2 overflow-y-auto border-r px-2 py-4"
    >
      {pages.map(({ page, width, height, dataUrl }) => (
        <button
          key={page}
          ref={page === current ? keepInView : undefined}
          type="button"
          aria-label={`Go to ${pageWord(artifact.format).toLowerCase()} ${page}`}
          aria-current={page === current && 'page'}
          onClick={() => onGoTo(page)}
          className="group block w-full rounded-xs text-2xs text-muted-foreground tabular-nums"
        >
          <img
            src={dataUrl}
            alt=""
            width={width}
            height={height}
            className="mb-1 rounded-xs bg-white shadow-sm ring-primary group-aria-[current=page]:ring-2"
          />
          {page}
        </button>
      ))}
    </nav>
  )
}
