/*
 * Checks chords with the platform passed in, then the registry on a bare event target that serves
 * as the window.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { formatChord, matchesChord, parseChord } from './chord.ts'
import { ALSO_IN_FIELDS, registerShortcut } from './registry.ts'

afterEach(() => {
  vi.unstubAllGlobals()
})

const NO_MODIFIERS = { keyCode: 0, metaKey: false, ctrlKey: false, shiftKey: false, altKey: false }

// Modifiers must match exactly: the second row holds Shift, which its chord does not name, and
// fires nowhere. A chord with "ctrl" can match only on a Mac.
test.each([
  ['Cmd + Shift + K', { key: 'K', metaKey: true, shiftKey: true }, { mac: true, other: false }],
  ['cmd+k', { key: 'k', metaKey: true, shiftKey: true }, { mac: false, other: false }],
  ['cmd+k', { key: 'k', ctrlKey: true }, { mac: false, other: true }],
  // A Russian keyboard on Linux.
  ['cmd+k', { key: 'л', keyCode: 75, ctrlKey: true }, { mac: false, other: true }],
  ['ctrl+space', { key: ' ', ctrlKey: true }, { mac: true, other: false }],
])('"%s" against %j', (spec, press, expected) => {
  const matches = (isMac: boolean) => matchesChord({ ...NO_MODIFIERS, ...press }, parseChord(spec), isMac)
  expect({ mac: matches(true), other: matches(false) }).toEqual(expected)
})

test('key caps name the keys of the machine, modifiers first', () => {
  expect(formatChord('arrowleft+cmd+shift+option', true)).toEqual(['⌥', '⇧', '⌘', '←'])
  expect(formatChord('cmd+k', false)).toEqual(['Ctrl', 'K'])
})

test('a key press goes to the newest binding that takes it, and to no other', () => {
  vi.stubGlobal('window', new EventTarget())
  const heard: string[] = []
  // ALSO_IN_FIELDS replaces the default target test, which needs HTMLElement, a browser global
  // that is not stubbed here.
  const bind = (name: string, options = {}) =>
    registerShortcut('f', () => heard.push(name), { ...ALSO_IN_FIELDS, ...options })
  const press = () =>
    window.dispatchEvent(
      Object.assign(new Event('keydown', { cancelable: true }), NO_MODIFIERS, { key: 'f' }),
    )

  const unbindOld = bind('old')
  const unbindNew = bind('new')
  // This binding and the next are newer than "new", yet the search passes over them: one is
  // disabled, the other ignores the target.
  bind('disabled', { enabled: false })
  bind('elsewhere', { ignoreTarget: () => true })
  press()
  unbindNew()
  press()
  unbindOld()
  // dispatchEvent returns false once a cancelable event has been prevented, so true shows that the
  // registry left it alone.
  expect(press(), 'a press that nobody takes keeps its default action').toBe(true)
  expect(heard).toEqual(['new', 'old'])
})
