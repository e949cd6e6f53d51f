import { within } from '../../../node/within.ts'
import { fault } from '../../fault.ts'
import type { Engines } from '../engines/engine-pool.ts'
import type { Closed, InternalPage, InternalPageOptions, Size } from './internal-pages.ts'

/** Loading usually takes 0.1 s. The limit keeps a broken engine from blocking the caller for ever. */
const LOAD_MS = 20_000
/** Enough for two frames. A window that is hidden at once draws none. */
const SHOWN_MS = 300

export interface DialogPageOptions extends Pick<InternalPageOptions, 'window'> {
  title: string
  /** The page's script. It finds its input in the global `props`, and reaches us by calling `postToHost`. */
  script: string
  props: object
  /** Whether its window becomes as high as what it says. */
  fitsText?: boolean
}

export interface DialogPage {
  /** Calls a global function of the page with a user gesture, and waits for its result. */
  call(name: string, value: unknown): Promise<void>
  readonly closed: Promise<Closed>
  close(): void
}

/** Shows a dialog until it is answered or closed, in another window if the first was lost behind the main one. */
export async function showDialog(
  ...[engines, dialog, onMessage]: Parameters<typeof openDialogPage>
): Promise<void> {
  const page = await openDialogPage(engines, dialog, onMessage)
  const { lost } = await page.closed
  if (lost) await showDialog(engines, { ...dialog, props: { ...dialog.props, reopened: true } }, onMessage)
}

/** Opens an internal page that runs a script, and passes on its messages. */
export async function openDialogPage(
  engines: Engines,
  { title, script, props, window, fitsText = false }: DialogPageOptions,
  onMessage: (message: string, page: DialogPage) => void,
): Promise<DialogPage> {
  const opening = engines
    .openInternalPage({
      html: `<!doctype html><html lang="en" style="color-scheme: ${engines.colorScheme}"><meta charset="utf-8"><title>${escapeHtml(title)}</title><body>
<script>const props = ${JSON.stringify(props).replaceAll('<', '\\u003c')}</script>
<script>${script}</script>
<script>const loaded = true</script>`,
      window,
      async prepare(session) {
        session.on('Runtime.bindingCalled', ({ payload }) => {
          opening.then(
            page => onMessage(payload, page),
            () => {}, // The caller gets this error.
          )
        })
        await session.send('Runtime.enable')
        await session.send('Runtime.addBinding', { name: 'postToHost' })
      },
    })
    .then(async (page): Promise<DialogPage> => {
      const loaded = await unlessClosed(hasLoaded(page))
      // Escape stops a page that is still loading, and it cancels every dialog.
      if (!loaded) page.close()
      if (loaded === null) throw fault('FAILED', 'The window stayed empty.')
      if (loaded && window) await unlessClosed(place(page, window, fitsText))
      return {
        closed: page.closed,
        close: () => page.close(),
        async call(name, value) {
          const { exceptionDetails } = await page.send('Runtime.evaluate', {
            expression: `${name}(${JSON.stringify(value)})`,
            userGesture: true,
            awaitPromise: true,
          })
          if (exceptionDetails) throw fault('FAILED', `The desktop refused to ${name}.`)
        },
      }
    })
  return opening
}

/** Waits for a step of opening. One that fails because the window closes is no failure: `closed` tells of that. */
function unlessClosed<T>(step: Promise<T>): Promise<T | false | null> {
  const ended = step.catch((): false => false)
  return within(LOAD_MS, ended)
}

/** Waits until the page is complete; returns false if its loading was stopped before that. */
async function hasLoaded(page: InternalPage): Promise<boolean> {
  const { result } = await page.send('Runtime.evaluate', {
    expression: `new Promise(resolve => {
      const check = () => document.readyState === 'complete' && resolve(typeof loaded === 'boolean')
      document.addEventListener('readystatechange', check)
      check()
    })`,
    awaitPromise: true,
  })
  return result.value
}

/** Gives a window its size, and puts it in the upper middle of the screen. */
async function place(page: InternalPage, { width, height }: Size, fitsText: boolean): Promise<void> {
  const { result } = await page.send('Runtime.evaluate', {
    expression: `(async () => {
      document.body.offsetHeight // The font loads only when something is laid out in it.
      await document.fonts.ready
      // A Wayland desktop overrules the size of a window that does not show yet.
      await new Promise(shown => {
        requestAnimationFrame(() => requestAnimationFrame(shown))
        setTimeout(shown, ${SHOWN_MS})
      })
      const wanted = ${fitsText} ? document.body.offsetHeight + outerHeight - innerHeight : ${height}
      const height = Math.min(wanted, screen.availHeight)
      const left = Math.round(screen.availLeft + (screen.availWidth - ${width}) / 2)
      const top = Math.round(screen.availTop + (screen.availHeight - height) / 3)
      return { width: ${width}, height, left, top }
    })()`,
    awaitPromise: true,
    returnByValue: true,
  })
  await page.setBounds(result.value)
}

const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
