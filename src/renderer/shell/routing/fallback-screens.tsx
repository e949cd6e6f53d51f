/*
 * Two screens for when a route has nothing of its own to show: one for an address without a
 * screen, one for a route that threw. Both lay out their texts through the same scaffold and offer
 * a button to the home screen. The error screen also turns whatever was thrown into one line of
 * detail and offers a reload.
 */
import type { ReactNode } from 'react'
import { isRouteErrorResponse, useNavigate, useRouteError } from 'react-router'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { AppHeader, HeaderDragStrip } from '../chrome/app-header.tsx'

const TEXT = COPY.notFound

export function NotFoundScreen() {
  return (
    <>
      <AppHeader />
      <Scaffold title={TEXT.title} body={TEXT.body}>
        <NewTaskButton variant="outline" />
      </Scaffold>
    </>
  )
}

/** Takes the place of the whole shell when a screen throws, so it needs nothing of the shell. */
export function RouteErrorBoundary() {
  // Null or an empty message leaves the banner out; the title, the text and both buttons show all
  // the same.
  const detail = detailOf(useRouteError())
  return (
    <main className="flex h-full flex-col pt-11">
      <HeaderDragStrip />
      <Scaffold title={TEXT.errorTitle} body={TEXT.errorBody}>
        {detail && <ErrorBanner title={TEXT.errorDetailTitle} detail={detail} className="w-full text-left" />}
        <div className="flex gap-2">
          <Button variant="outline" size="sm" onClick={() => location.reload()}>
            {TEXT.errorReload}
          </Button>
          <NewTaskButton variant="ghost" />
        </div>
      </Scaffold>
    </main>
  )
}

/**
 * Goes home without the `fresh` state that the shell's own "New task" sends, and clears no draft.
 */
function NewTaskButton({ variant }: { variant: 'outline' | 'ghost' }) {
  const navigate = useNavigate()
  return (
    <Button variant={variant} size="sm" onClick={() => navigate('/')}>
      {TEXT.action}
    </Button>
  )
}

/**
 * Anything can be thrown, so each shape is tried in turn. A route response with status 404 and
 * text "Not Found" gives "404 Not Found"; a value that is no response, Error or string gives null.
 */
function detailOf(error: unknown): string | null {
  if (isRouteErrorResponse(error)) return `${error.status} ${error.statusText}`
  if (error instanceof Error) return error.message
  return typeof error === 'string' ? error : null
}

function Scaffold({ title, body, children }: { title: string; body: string; children: ReactNode }) {
  return (
    <div className="m-auto flex w-full max-w-md flex-col items-center gap-4 px-6 pb-16 text-center">
      <div>
        <h1 className="font-semibold text-2xl">{title}</h1>
        <p className="mt-2 text-balance text-muted-foreground">{body}</p>
      </div>
      {children}
    </div>
  )
}
