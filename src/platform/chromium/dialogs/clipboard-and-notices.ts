import { BRAND } from '../../../shared/brand.ts'
import type { Clipboard, Notices } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { log, logIgnored } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import script from '../injected/dialogs/clipboard-and-notices.ts?script'
import { type DialogPage, openDialogPage } from './dialog-page.ts'

const MAX_COPY_CHARS = 4_000_000
/** Most notifications are never clicked and never closed, so the oldest is withdrawn to make room. */
const MAX_NOTICES = 50

/** The clipboard and desktop notifications. Node has neither, so one hidden page serves both with the web's APIs. */
export function clipboardAndNotices(engines: Engines): { clipboard: Clipboard; notices: Notices } {
  const clicks = new Map<number, (() => void) | undefined>()
  let lastId = 0
  let opened: Promise<DialogPage> | null = null

  const page = () => {
    if (opened) return opened
    const opening = openDialogPage(
      engines,
      { title: BRAND.name, script, props: {}, window: null },
      message => {
        const click = clicks.get(Number(message))
        clicks.delete(Number(message))
        click?.()
      },
    )
    const forget = () => {
      if (opened === opening) opened = null
    }
    // The page lives as long as its engine; the next call after that opens another.
    opening.then(({ closed }) => closed.then(forget), forget)
    opened = opening
    return opening
  }

  return {
    clipboard: {
      async writeText(text) {
        if (text.length > MAX_COPY_CHARS) throw fault('BAD_INPUT', 'This text is too long to copy.')
        if (!engines.running) throw fault('NO_ENGINE', 'Nothing can be copied before a window was open.')
        await (await page()).call('copy', text)
      },
    },
    notices: {
      get supported() {
        return engines.running
      },
      show({ onClick, ...notice }) {
        if (!engines.running) return
        const id = ++lastId
        const withdrawn = id - MAX_NOTICES
        clicks.delete(withdrawn)
        if (onClick) clicks.set(id, onClick)
        page()
          .then(page => page.call('notify', { id, withdrawn, ...notice }))
          .catch(error => log('warn', 'platform.notice_not_shown', { error }))
      },
      setBadge: () => logIgnored('badge'),
    },
  }
}
