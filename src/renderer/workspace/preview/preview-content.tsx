import { FileText } from 'lucide-react'
import type { ArtifactPreview, PagePreview } from '../../../shared/files.ts'
import { Markdown } from '../../conversation/markdown/markdown.tsx'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { RenderedPages } from './rendered-pages.tsx'
import type { FileActions } from './use-file-actions.ts'
import type { Zoom } from './zoom-menu.tsx'

/** A link that loaded in the frame would put an error page in the preview's place; a new window is simply refused. */
const INERT_LINKS = '<base target="_blank">'
const NO_WIDGETS: never[] = []

export interface PreviewContentProps {
  preview: ArtifactPreview
  pages: PagePreview[]
  cwd: string | undefined
  zoom: Zoom
  actions: FileActions
}

/** Draws a file in the best way that its kind allows. */
export function PreviewContent({ preview, pages, cwd, zoom, actions }: PreviewContentProps) {
  const { artifact, kind, dataUrl, text = '' } = preview
  if (artifact.format === 'markdown') {
    return (
      <div className="mx-auto w-full p-6" style={zoom === 'fit' ? { maxWidth: '48rem' } : { zoom }}>
        <Markdown text={text} widgets={NO_WIDGETS} cwd={cwd} />
      </div>
    )
  }
  if (kind === 'html') {
    // An empty `sandbox` puts every restriction in force: no scripts, no forms, no access to this page.
    return (
      <iframe
        title={`Preview of ${artifact.name}`}
        sandbox=""
        srcDoc={text + INERT_LINKS}
        className="scheme-light min-h-128 w-full flex-1 bg-white"
      />
    )
  }
  if (kind === 'image' && dataUrl) {
    return (
      <div className="flex min-h-0 flex-1 items-center justify-center p-4">
        <img src={dataUrl} alt={artifact.name} className="max-h-full max-w-full rounded-xs shadow-sm" />
      </div>
    )
  }
  if (pages.length > 0) return <RenderedPages artifact={artifact} pages={pages} zoom={zoom} />
  if (kind === 'pdf') return <ReadyToOpen {...actions} />
  return (
    <pre className="wrap-anywhere select-text whitespace-pre-wrap p-4 text-xs leading-5">
      {artifact.format === 'json' ? prettyJson(text) : text}
    </pre>
  )
}

function prettyJson(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text, keepDigits), null, 2)
  } catch {
    return text // Not JSON after all.
  }
}

/** JavaScript rounds a long order number, and makes 12.5 of 12.50. */
const keepDigits = (_: string, value: unknown, { source = '' }) =>
  typeof value === 'number' ? JSON.rawJSON(source) : value

function ReadyToOpen({ open, reveal, save }: FileActions) {
  return (
    <EmptyPane
      icon={FileText}
      title="Ready to open"
      detail="This one opens in the app you normally use for it. You can also find it on your Mac, or keep a copy somewhere of your own."
      action={
        <div className="flex flex-wrap justify-center gap-2">
          <Button size="sm" shape="pill" onClick={() => open.mutate()}>
            Open
          </Button>
          <Button variant="outline" size="sm" shape="pill" onClick={() => reveal.mutate()}>
            Show in Finder
          </Button>
          <Button variant="outline" size="sm" shape="pill" onClick={() => save.mutate()}>
            Save a copy…
          </Button>
        </div>
      }
    />
  )
}
