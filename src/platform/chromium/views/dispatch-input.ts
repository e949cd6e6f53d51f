/*
 * Turns one input event from a view's surface into one DevTools protocol command for the page.
 * Text is inserted as it is; wheel, mouse and key events first have their modifiers packed into
 * bits, and pointer positions are brought to the page's scale. The promise returned is that of the
 * send, so the caller has to handle its failure.
 */
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { editingCommands, modifierBits } from '../pages/key-events.ts'
import type { ViewInput } from './view-input.ts'

const MOUSE_TYPES = { down: 'mousePressed', move: 'mouseMoved', up: 'mouseReleased' } as const
/** In the order of `MouseEvent.button`. */
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const

/** Replays the person's input in a view's page, which is magnified by `scale`. */
export function dispatchInput(session: CdpSession, input: ViewInput, scale: number): Promise<unknown> {
  if (input.type === 'text') return session.send('Input.insertText', { text: input.text })
  const modifiers = modifierBits(input.modifiers)
  // At a scale of 2 the point (10, 20) is sent as (20, 40); wheel deltas are passed on unscaled.
  const at = ({ x, y }: { x: number; y: number }) => ({ x: x * scale, y: y * scale })
  switch (input.type) {
    case 'wheel': {
      const { deltaX, deltaY } = input
      return session.send('Input.dispatchMouseEvent', {
        type: 'mouseWheel',
        ...at(input),
        deltaX,
        deltaY,
        modifiers,
      })
    }
    case 'mouse': {
      const { action, buttons, clickCount } = input
      // A move counts as a drag only when it names the button that is held.
      const button = action === 'move' ? (buttons & 1 ? 'left' : 'none') : BUTTONS[input.button]
      const type = MOUSE_TYPES[action]
      return session.send('Input.dispatchMouseEvent', {
        type,
        ...at(input),
        button,
        buttons,
        clickCount,
        modifiers,
      })
    }
    case 'key': {
      const { action, key, code, keyCode, text, repeat, location } = input
      const stroke = { key, code, windowsVirtualKeyCode: keyCode, autoRepeat: repeat, location, modifiers }
      if (action === 'up') return session.send('Input.dispatchKeyEvent', { ...stroke, type: 'keyUp' })
      const commands = editingCommands(key, input.modifiers)
      // A key that types nothing has the text "", which is falsy, and goes out as `rawKeyDown`, a
      // press without a character.
      const type = text ? 'keyDown' : 'rawKeyDown'
      return session.send('Input.dispatchKeyEvent', { ...stroke, type, text, commands })
    }
  }
}
