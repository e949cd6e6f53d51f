import { afterPage } from './after-page.ts'
import { namesExistingFrame } from './frame-target.ts'
import { report } from './report.ts'

/** Stops links and forms from opening a window, and reports the address instead. `main-world.ts` does `window.open`. */
export function preventNewWindows(): void {
  /** Whether the click that is being handled asks for a new tab. It may go on to submit a form. */
  let modified = false

  const onClick = (event: MouseEvent) => {
    modified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    setTimeout(() => {
      modified = false
    })
    const link = event.composedPath().find(isLink)
    if (!link || !(modified || opensWindow(link.target))) return
    event.preventDefault()
    report({ kind: 'new-window', url: link.href })
  }
  afterPage('click', onClick)
  afterPage('auxclick', event => event.button === 1 && onClick(event))

  afterPage('submit', event => {
    const { target: form, submitter } = event
    if (!(form instanceof HTMLFormElement)) return
    // A field named "action" or "target" hides the form's own member of that name.
    const given = (name: 'action' | 'method' | 'target') =>
      submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? ''
    const method = given('method').toLowerCase()
    if (method === 'dialog' || !(modified || opensWindow(given('target')))) return
    event.preventDefault()
    const url = new URL(given('action') || location.href, document.baseURI)
    if (method !== 'post') url.search = queryOf(new FormData(form, submitter))
    report({ kind: 'new-window', url: url.href })
  })
}

const isLink = (target: EventTarget): target is HTMLAnchorElement | HTMLAreaElement =>
  (target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement) && target.href !== ''

const opensWindow = (target: string) =>
  !namesExistingFrame(target || document.querySelector<HTMLBaseElement>('base[target]')?.target || '_self')

const queryOf = (fields: FormData) =>
  String(
    new URLSearchParams(
      [...fields].map(([name, value]) => [name, value instanceof File ? value.name : value]),
    ),
  )
