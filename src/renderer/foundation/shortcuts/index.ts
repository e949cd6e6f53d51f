export { chordHint, IS_MAC } from './chord.ts'
export { ALSO_IN_FIELDS } from './registry.ts'
export { ShortcutSheet } from './shortcut-sheet.tsx'
export { useShortcut } from './use-shortcut.ts'
