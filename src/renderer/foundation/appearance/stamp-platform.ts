import { COPY } from '../copy/index.ts'
import { getBridge, hasBridge } from '../link/index.ts'

/** Names the document, and tells the stylesheet where the page runs. */
export function stampPlatform(): void {
  document.documentElement.dataset.platform = hasBridge() ? 'desktop' : 'web'
  document.documentElement.dataset.os = getBridge()?.platform.os ?? ''
  document.title = COPY.app.documentTitle
}
