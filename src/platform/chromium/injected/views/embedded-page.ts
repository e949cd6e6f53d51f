import { afterPage } from '../after-page.ts'
import { report } from '../report.ts'

/** Makes up for what a page loses when only its picture is shown: native pop-up lists and the system's clipboard. */
export function adaptToEmbedding(): void {
  for (const name of ['pointerdown', 'keydown']) window.addEventListener(name, drawSelectInPage, true)
  for (const name of ['copy', 'cut'] as const) afterPage(name, reportCopy, { alsoPrevented: true })
}

let selectStyle: CSSStyleSheet | undefined

/**
 * The list of a `<select>` is a window of its own, which no picture of the page shows. `base-select` draws it inside
 * the page instead. That also changes how the field looks, so it applies only to the one in use.
 */
function drawSelectInPage(event: Event): void {
  const select = event.composedPath().find(target => target instanceof HTMLSelectElement)
  if (!select || select.multiple || select.size > 1) return
  if (!selectStyle) {
    selectStyle = new CSSStyleSheet()
    selectStyle.replaceSync(`
      select:is(:active, :focus-within, :open):not([multiple], [size]), ::picker(select) {
        appearance: base-select !important;
      }`)
  }
  const { adoptedStyleSheets } = select.getRootNode() as Document | ShadowRoot
  if (!adoptedStyleSheets.includes(selectStyle)) adoptedStyleSheets.push(selectStyle)
}

function reportCopy(event: ClipboardEvent): void {
  // A page that prevents the default has put a text of its own on the clipboard.
  const text = event.defaultPrevented
    ? event.clipboardData?.getData('text/plain')
    : getSelection()?.toString()
  if (event.isTrusted && text) report({ kind: 'copied', text })
}
