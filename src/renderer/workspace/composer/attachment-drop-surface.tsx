import { Upload } from 'lucide-react'
import { type ClipboardEvent, type DragEvent, type ReactNode, useEffect, useState } from 'react'
import { COPY } from '../../foundation/copy/index.ts'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { useNativeOverlay } from '../../foundation/kit/popups/native-overlay.tsx'

interface AttachmentDropSurfaceProps {
  disabled: boolean
  /** How many dropped files are on their way. */
  importing: number
  onDropped: (files: File[]) => void
  onError: (failure: unknown) => void
  children: ReactNode
}

/** Takes the files that are dropped on its content, and shows that they are on their way. */
export function AttachmentDropSurface(props: AttachmentDropSurfaceProps) {
  const { disabled, importing, onDropped, onError, children } = props
  // A drag enters and leaves every element that it crosses, so it is over the surface while more entered than left.
  const [depth, setDepth] = useState(0)

  useEffect(() => {
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    for (const end of ['dragend', 'drop']) window.addEventListener(end, () => setDepth(0), options)
    return () => listening.abort()
  }, [])

  function takeFiles(files: File[]): void {
    if (files.length === 0) return
    if (disabled) onError(new Error(COPY.attachments.unavailable))
    else onDropped(files)
  }

  /** Copied spreadsheet cells are a picture as well as text, and are pasted as text. */
  function refusePastedFiles({ clipboardData }: ClipboardEvent): void {
    const { types } = clipboardData
    if (types.includes('Files') && !types.includes('text/plain'))
      onError(new Error(COPY.attachments.onlyText))
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: "Add files…" in the composer does the same by keyboard
    <div
      aria-busy={importing > 0}
      className="relative flex min-h-0 min-w-0 flex-1 flex-col"
      onDragEnter={withFiles(() => setDepth(entered => entered + 1))}
      onDragLeave={withFiles(() => setDepth(entered => Math.max(0, entered - 1)))}
      onDragOver={withFiles(transfer => {
        transfer.dropEffect = disabled ? 'none' : 'copy'
      })}
      onDrop={withFiles(transfer => takeFiles([...transfer.files]))}
      onPaste={refusePastedFiles}
    >
      {children}
      {(depth > 0 || importing > 0) && <DropOverlay importing={importing} disabled={disabled} />}
    </div>
  )
}

/** Any other drag, such as that of selected text, passes by untouched. */
const withFiles = (handle: (transfer: DataTransfer) => void) => (event: DragEvent) => {
  if (!event.dataTransfer.types.includes('Files')) return
  event.preventDefault()
  event.stopPropagation()
  handle(event.dataTransfer)
}

function DropOverlay({ importing, disabled }: { importing: number; disabled: boolean }) {
  useNativeOverlay(true)
  const { adding, unavailable, dropTitle, dropHint } = COPY.attachments
  const invitation = disabled ? unavailable : dropTitle
  return (
    <div className="pointer-events-none absolute inset-2 z-20 flex flex-col items-center justify-center gap-1 rounded-lg border-2 border-primary/40 border-dashed bg-background/90 p-6 text-center backdrop-blur-xs">
      {importing ? (
        <Spinner className="mb-2 size-6 text-primary" />
      ) : (
        <Upload className="mb-2 size-6 text-primary" />
      )}
      <p role="status" className="font-medium">
        {importing ? adding(importing) : invitation}
      </p>
      {!importing && !disabled && <p className="text-balance text-muted-foreground text-ui">{dropHint}</p>}
    </div>
  )
}
