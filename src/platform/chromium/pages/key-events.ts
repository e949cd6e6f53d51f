import type { Protocol } from 'devtools-protocol'
import type { Modifier } from '../../contract.ts'
import { fault } from '../../fault.ts'

type KeyEvent = Protocol.Input.DispatchKeyEventRequest

const NAMED: Readonly<Record<string, { number: number; text?: string }>> = {
  Backspace: { number: 8 },
  Tab: { number: 9 },
  // Without its text, Enter fires no `keypress` and submits no form.
  Enter: { number: 13, text: '\r' },
  Escape: { number: 27 },
  Space: { number: 32, text: ' ' },
  PageUp: { number: 33 },
  PageDown: { number: 34 },
  End: { number: 35 },
  Home: { number: 36 },
  ArrowLeft: { number: 37 },
  ArrowUp: { number: 38 },
  ArrowRight: { number: 39 },
  ArrowDown: { number: 40 },
  Delete: { number: 46 },
}

const BITS: Readonly<Record<Modifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 }

/** The chords that a Mac's menu bar would turn into editing commands; elsewhere the page does that itself. */
const MAC_COMMANDS: Readonly<Record<string, [plain: string, shifted?: string]>> = {
  a: ['selectAll'],
  c: ['copy'],
  x: ['cut'],
  z: ['undo', 'redo'],
  arrowleft: ['moveToBeginningOfLine', 'moveToBeginningOfLineAndModifySelection'],
  arrowright: ['moveToEndOfLine', 'moveToEndOfLineAndModifySelection'],
}

export const modifierBits = (modifiers: readonly Modifier[]): number =>
  modifiers.reduce((sum, modifier) => sum | BITS[modifier], 0)

export function editingCommands(key: string, modifiers: readonly Modifier[]): string[] {
  if (process.platform !== 'darwin' || !modifiers.includes('meta')) return []
  const command = MAC_COMMANDS[key.toLowerCase()]?.[modifiers.includes('shift') ? 1 : 0]
  return command ? [command] : []
}

/**
 * A moment before the page was there. Its events then have the time 0, by which a frame tells a key that a caller presses
 * from one of the person's (`injected/expected-keys.ts`).
 */
const BEFORE_PAGE = 1

/** The two events of one stroke, as a keyboard would give them. */
export function keyStroke(name: string, modifiers: readonly Modifier[]): [KeyEvent, KeyEvent] {
  const { text, ...key } = keyNamed(name === ' ' ? 'Space' : name, modifiers.includes('shift'))
  // No `nativeVirtualKeyCode`: with one, the engine takes a key that the page leaves alone for its own shortcut.
  const stroke = { ...key, modifiers: modifierBits(modifiers), timestamp: BEFORE_PAGE }
  // A chord types nothing.
  const types = text !== undefined && !modifiers.some(modifier => modifier !== 'shift')
  const down: KeyEvent = types
    ? { type: 'keyDown', text, ...stroke }
    : { type: 'rawKeyDown', commands: editingCommands(key.key, modifiers), ...stroke }
  return [down, { type: 'keyUp', ...stroke }]
}

function keyNamed(name: string, shift: boolean) {
  const named = NAMED[name]
  if (named) {
    return {
      key: named.text === ' ' ? ' ' : name,
      code: name,
      windowsVirtualKeyCode: named.number,
      text: named.text,
    }
  }
  const letter = /^[a-z]$/i.test(name)
  if (letter || /^\d$/.test(name)) {
    const key = letter && shift ? name.toUpperCase() : name
    const code = `${letter ? 'Key' : 'Digit'}${name.toUpperCase()}`
    return { key, code, windowsVirtualKeyCode: name.toUpperCase().charCodeAt(0), text: key }
  }
  const number = Number(/^F(\d{1,2})$/.exec(name)?.[1])
  if (number >= 1 && number <= 12) {
    return { key: name, code: name, windowsVirtualKeyCode: 111 + number, text: undefined }
  }
  throw fault('BAD_INPUT', `There is no key ${name}.`)
}
