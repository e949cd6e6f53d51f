/*
 * Puts the page thumbnails, the scrolling preview and the list of sources together. The visible
 * page is held by the parent: it goes out through onVisiblePage and comes back as visiblePage,
 * which marks the thumbnail and is where a key press counts from. Thumbnails and keys both move by
 * the same goTo.
 */
import type { KeyboardEvent } from 'react'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { IS_MAC } from '../../foundation/shortcuts/index.ts'
import { pageForKey } from './pages.ts'
import { PreviewContent, type PreviewContentProps } from './preview-content.tsx'
import { PageThumbnails } from './rendered-pages.tsx'
import { useVisiblePage } from './use-visible-page.ts'

interface ArtifactPreviewBodyProps extends PreviewContentProps {
  /**
   * Counted from 1, as pageForKey clamps its steps between 1 and the number of pages.
   */
  visiblePage: number
  onVisiblePage: (page: number) => void
}

/** A preview in its scroller, with the ways from page to page and the sources that the file cites. */
export function ArtifactPreviewBody({ visiblePage, onVisiblePage, ...content }: ArtifactPreviewBodyProps) {
  const { pages, preview } = content
  const { goTo, scroller } = useVisiblePage(onVisiblePage)

  function onKeyDown(event: KeyboardEvent): void {
    // The two modifiers trade places off the Mac, where Ctrl does the work of Command. The other
    // one, like Alt or Shift, leaves the key alone.
    const [command, control] = IS_MAC ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
    if (pages.length === 0 || control || event.altKey || event.shiftKey) return
    const target = pageForKey(event.key, command, visiblePage, pages.length)
    if (target === undefined) return
    // Reached only when the key leads to a page, so other keys keep their usual effect. PageDown
    // on page 9 of 9 still leads to 9, and is taken too.
    event.preventDefault()
    goTo(target)
  }

  return (
    <>
      <div className="flex min-h-0 flex-1">
        {pages.length > 1 && (
          <PageThumbnails artifact={preview.artifact} pages={pages} current={visiblePage} onGoTo={goTo} />
        )}
        <ScrollBox
          {...scroller}
          role="region"
          aria-label={`${preview.artifact.name} preview`}
          onKeyDown={onKeyDown}
          className="relative flex min-w-0 flex-1 flex-col focus-visible:rounded-lg"
        >
          <PreviewContent {...content} />
        </ScrollBox>
      </div>
      {preview.sourceReferences.length > 0 && (
        <ul
          aria-label="Sources"
          className="flex max-h-24 shrink-0 flex-wrap gap-x-3 gap-y-1 overflow-y-auto border-t px-4 py-2.5"
        >
          {preview.sourceReferences.map(({ title, url }) => (
            <li key={url} className="flex max-w-48">
              <a
                href={url}
                target="_blank"
                rel="noreferrer noopener"
                title={url}
                className="truncate rounded-xs text-primary text-xs underline underline-offset-2"
              >
                {title}
              </a>
            </li>
          ))}
        </ul>
      )}
    </>
  )
}
