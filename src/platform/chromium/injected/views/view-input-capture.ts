import { shortcutKey } from '../../../../shared/shortcut-key.ts'
import type { ViewInput } from '../../views/view-input.ts'
import { report } from '../report.ts'
import { type Surface, surfaceAt } from './view-surface.ts'

/** Events on a surface that say nothing new to the view, and that the interface must not hear either. */
const SWALLOWED = [
  'pointerup',
  'pointermove',
  'click',
  'dblclick',
  'auxclick',
  'keypress',
  'beforeinput',
  'compositionstart',
  'compositionupdate',
  'paste',
] as const

/** Takes the person's input on a surface away from the interface, and reports it for the view. */
export function forwardViewInput(mac: boolean): void {
  function intercept<K extends keyof WindowEventMap>(
    name: K,
    handle: (event: WindowEventMap[K], surface: Surface) => ViewInput | undefined,
  ): void {
    const listener = (event: WindowEventMap[K]) => {
      const surface = surfaceAt(event.target)
      if (!surface || isInterfaceDrag(event, surface) || isForInterface(event, mac)) return
      event.stopImmediatePropagation()
      // The engine's `compositionend` is not marked as trusted. It sends only what the person put into the text area.
      const input = event.isTrusted || name === 'compositionend' ? handle(event, surface) : undefined
      if (input) report({ kind: 'view-input', view: surface.id, input })
    }
    // A wheel listener that may prevent would make all scrolling in the interface wait for the main thread.
    window.addEventListener(name, listener, { capture: true, passive: name === 'wheel' })
  }

  let dragged: Surface | undefined
  /** A drag that began in the interface, on a split's handle for example, goes on over the surface. */
  const isInterfaceDrag = (event: Event, surface: Surface) =>
    /^(pointer|mouse)(move|up)$/.test(event.type) &&
    (event.type.endsWith('up') || (event as MouseEvent).buttons !== 0) &&
    dragged !== surface
  window.addEventListener('pointerdown', () => (dragged = undefined), true)

  // Never prevented: no mouse events would follow. The capture keeps them coming when a drag leaves the surface.
  intercept('pointerdown', (event, surface) => {
    dragged = surface
    surface.host.setPointerCapture(event.pointerId)
    return undefined
  })
  intercept('mousedown', (event, surface) => {
    event.preventDefault()
    const input = mouse('down', event, surface)
    // An input method shows its candidates at the text area.
    Object.assign(surface.textArea.style, { left: `${input.x}px`, top: `${input.y}px` })
    surface.textArea.focus({ preventScroll: true })
    return input
  })
  intercept('mousemove', (event, surface) => mouse('move', event, surface))
  intercept('mouseup', (event, surface) => {
    // The mouse's back and forward buttons would navigate the interface.
    event.preventDefault()
    return mouse('up', event, surface)
  })
  intercept('wheel', (event, surface) => {
    const { deltaX, deltaY } = event
    return { type: 'wheel', ...position(event, surface), deltaX, deltaY, modifiers: modifiersOf(event) }
  })
  intercept('contextmenu', event => void event.preventDefault())
  intercept('keydown', event => key('down', event, mac))
  intercept('keyup', event => key('up', event, mac))
  intercept('input', (event, surface) => ((event as InputEvent).isComposing ? undefined : takeText(surface)))
  intercept('compositionend', (_, surface) => takeText(surface))
  for (const name of SWALLOWED) intercept(name, () => undefined)
}

/** Wherever the focus is, ⌘W and ⌘Q belong to the window, and ⌘L and ⌘R to the address bar above the view. */
const isForInterface = (event: Event, mac: boolean) =>
  event instanceof KeyboardEvent &&
  (mac ? event.metaKey : event.ctrlKey) &&
  (mac ? /^[wqlr]$/ : /^[lr]$/).test(shortcutKey(event, mac))

function mouse(action: 'down' | 'move' | 'up', event: MouseEvent, surface: Surface) {
  const { button, buttons, detail: clickCount } = event
  const modifiers = modifiersOf(event)
  return {
    type: 'mouse',
    action,
    ...position(event, surface),
    button,
    buttons,
    clickCount,
    modifiers,
  } as const
}

function position({ clientX, clientY }: MouseEvent, { host }: Surface) {
  const { left, top } = host.getBoundingClientRect()
  return { x: clientX - left, y: clientY - top }
}

function key(action: 'down' | 'up', event: KeyboardEvent, mac: boolean): ViewInput | undefined {
  const { key, code, keyCode, repeat, location } = event
  const altGraph = event.getModifierState('AltGraph')
  const chord = (event.ctrlKey || event.metaKey) && !altGraph
  // These end as text in the text area, and reach the view from there.
  const composes = event.isComposing || keyCode === 229 || key === 'Dead'
  const pastes = (chord && shortcutKey(event, mac) === 'v') || (event.shiftKey && key === 'Insert')
  if (composes || pastes) return undefined
  event.preventDefault()
  const text = chord ? '' : key === 'Enter' ? '\r' : [...key].length === 1 ? key : ''
  return { type: 'key', action, key, code, keyCode, text, repeat, location, modifiers: modifiersOf(event) }
}

function takeText({ textArea }: Surface): ViewInput | undefined {
  const text = textArea.value
  textArea.value = ''
  return text ? { type: 'text', text } : undefined
}

const modifiersOf = (event: MouseEvent | KeyboardEvent) =>
  (['alt', 'control', 'meta', 'shift'] as const).filter(
    name => event[`${name === 'control' ? 'ctrl' : name}Key`],
  )
