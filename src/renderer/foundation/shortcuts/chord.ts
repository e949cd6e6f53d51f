import { shortcutKey } from '../../../shared/shortcut-key.ts'

export const IS_MAC =
  typeof navigator === 'undefined' || /mac/i.test(navigator.platform || navigator.userAgent)

/** A key with the modifiers that are held with it. */
export interface Chord {
  /** Command on a Mac, Control elsewhere. */
  cmd: boolean
  /** Control on a Mac; elsewhere it is never pressed. */
  ctrl: boolean
  shift: boolean
  alt: boolean
  /** As key events name it, in lower case; the space bar is "space". */
  key: string
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'keyCode' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>

const MODIFIERS = new Map<string, Exclude<keyof Chord, 'key'>>([
  ['cmd', 'cmd'],
  ['mod', 'cmd'],
  ['meta', 'cmd'],
  ['shift', 'shift'],
  ['alt', 'alt'],
  ['option', 'alt'],
  ['ctrl', 'ctrl'],
  ['control', 'ctrl'],
])

const KEY_GLYPHS: Record<string, string> = {
  arrowleft: '←',
  arrowright: '→',
  arrowup: '↑',
  arrowdown: '↓',
  enter: '↵',
  escape: 'Esc',
  backspace: '⌫',
  space: 'Space',
  tab: '⇥',
}

/** Reads a text such as "cmd+shift+k". */
export function parseChord(spec: string): Chord {
  const chord = { cmd: false, ctrl: false, shift: false, alt: false, key: '' }
  for (const part of spec.toLowerCase().split('+')) {
    const word = part.trim()
    const modifier = MODIFIERS.get(word)
    if (modifier) chord[modifier] = true
    else if (word) chord.key = word
  }
  return chord
}

export function matchesChord(event: KeyPress, chord: Chord, isMac = IS_MAC): boolean {
  return (
    chord.cmd === (isMac ? event.metaKey : event.ctrlKey) &&
    chord.ctrl === (isMac && event.ctrlKey) &&
    chord.shift === event.shiftKey &&
    chord.alt === event.altKey &&
    // Either name counts: a Hebrew keyboard has its "/" on the Q key.
    [event.key === ' ' ? 'space' : event.key.toLowerCase(), shortcutKey(event, isMac)].includes(chord.key)
  )
}

/** The key caps of a chord, in the order in which they are shown. */
export function formatChord(spec: string, isMac = IS_MAC): string[] {
  const { ctrl, alt, shift, cmd, key } = parseChord(spec)
  const caps = []
  if (ctrl) caps.push(isMac ? '⌃' : 'Ctrl')
  if (alt) caps.push(isMac ? '⌥' : 'Alt')
  if (shift) caps.push('⇧')
  if (cmd) caps.push(isMac ? '⌘' : 'Ctrl')
  return [...caps, KEY_GLYPHS[key] ?? (key.length === 1 ? key.toUpperCase() : key)]
}

/** A chord as one text: "⌘K" on a Mac, "Ctrl+K" elsewhere. */
export const chordHint = (spec: string): string => formatChord(spec).join(IS_MAC ? '' : '+')
