import type { Bounds } from '../../../contract.ts'

/**
 * Where an embedded view shows in the interface: a canvas for its picture and an invisible text area that holds the
 * keyboard focus, since a canvas gets no text from dead keys, input methods or pasting. Both lie in a closed shadow
 * root outside the body, so the interface neither sees nor styles them.
 */
export interface Surface {
  id: number
  host: HTMLElement
  canvas: HTMLCanvasElement
  textArea: HTMLTextAreaElement
}

/** Above the interface's content, below its dialogs, menus and toasts. */
const Z_INDEX = 20

const surfaces = new Map<number, Surface>()

/** Creates or moves the surface of a view. Returns the pixel ratio at which its pictures look sharp. */
export function placeView(id: number, { x, y, width, height }: Bounds): number {
  const surface = surfaces.get(id) ?? createSurface(id)
  surface.host.style.cssText = `position: fixed; z-index: ${Z_INDEX}; overflow: clip; cursor: default;
    left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px`
  return devicePixelRatio
}

/** Shows a JPEG, `width` CSS pixels wide. Returns the pixel ratio, which changes when the window changes screens. */
export async function drawView(id: number, base64: string, width: number): Promise<number> {
  const picture = await createImageBitmap(new Blob([decode(base64)], { type: 'image/jpeg' }))
  const canvas = surfaces.get(id)?.canvas
  if (canvas) {
    canvas.width = picture.width
    canvas.height = picture.height
    // Its own width and not the surface's: while the pane is resized, the last picture is cropped, not stretched.
    canvas.style.width = `${width}px`
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture)
  }
  picture.close()
  return devicePixelRatio
}

export function removeView(id: number): void {
  surfaces.get(id)?.host.remove()
  surfaces.delete(id)
}

export const surfaceAt = (target: EventTarget | null) =>
  [...surfaces.values()].find(({ host }) => host === target)

function createSurface(id: number): Surface {
  const host = document.createElement('div')
  const canvas = document.createElement('canvas')
  canvas.style.display = 'block'
  const textArea = document.createElement('textarea')
  Object.assign(textArea, { tabIndex: -1, ariaLabel: 'Web page', spellcheck: false })
  textArea.style.cssText =
    'position: absolute; top: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none'
  host.attachShadow({ mode: 'closed', delegatesFocus: true }).append(canvas, textArea)
  document.documentElement.append(host)
  const surface = { id, host, canvas, textArea }
  surfaces.set(id, surface)
  return surface
}

function decode(base64: string): Uint8Array<ArrayBuffer> {
  const { fromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> }
  return fromBase64 ? fromBase64(base64) : Uint8Array.from(atob(base64), byte => byte.charCodeAt(0))
}
