export { chordHint, formatChord, IS_MAC } from './chord.ts'
export { ALSO_IN_FIELDS } from './registry.ts'
export { useShortcut } from './use-shortcut.ts'
