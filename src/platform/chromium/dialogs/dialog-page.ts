import { within } from '../../../node/within.ts'
import { fault } from '../../fault.ts'
import type { Engines } from '../engines/engine-pool.ts'
import type { OwnPageOptions } from './internal-pages.ts'

/** Takes a tenth of a second as a rule; whoever waits for an answer must not wait for ever. */
const LOAD_MS = 20_000

export interface DeskPageOptions extends Pick<OwnPageOptions, 'window'> {
  title: string
  /** What the page runs; it finds `words` there, and `tell` to speak with us. */
  script: string
  words: object
}

export interface DeskPage {
  /** Calls a global function of the page, as if the person had asked for it, and waits for its end. */
  call(name: string, value: unknown): Promise<void>
  readonly closed: Promise<void>
  close(): void
}

/** Opens one of the layer's own pages and hears what it tells. */
export async function openDeskPage(
  engines: Engines,
  { title, script, words, window }: DeskPageOptions,
  hear: (told: string, page: DeskPage) => void,
): Promise<DeskPage> {
  let loaded = () => {}
  const loading = new Promise<void>(resolve => {
    loaded = resolve
  })
  const opening = engines
    .openOwn({
      html: `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escaped(title)}</title><body>
<script>const words = ${JSON.stringify(words).replaceAll('<', '\\u003c')}</script>
<script>${script}</script>
<script>tell('')</script>`,
      window,
      async prepare(session) {
        session.on('Runtime.bindingCalled', ({ payload }) => {
          if (payload === '') loaded()
          // Who opens it learns of a failure.
          else
            opening.then(
              page => hear(payload, page),
              () => {},
            )
        })
        await session.send('Runtime.enable')
        await session.send('Runtime.addBinding', { name: 'tell' })
      },
    })
    .then(async (page): Promise<DeskPage> => {
      if ((await within(LOAD_MS, Promise.race([loading, page.closed]))) === null) {
        page.close()
        throw fault('FAILED', 'The window stayed empty.')
      }
      if (window) await page.send('Runtime.evaluate', { expression: centre(window) })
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

const centre = ({ width, height }: { width: number; height: number }) =>
  `moveTo(screen.availLeft + (screen.availWidth - ${width}) / 2, screen.availTop + (screen.availHeight - ${height}) / 3)`

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
