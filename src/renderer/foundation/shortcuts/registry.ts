import { type Chord, matchesChord, parseChord } from './chord.ts'

type TargetTest = (target: EventTarget | null) => boolean

export interface ShortcutOptions {
  enabled?: boolean
  /** Where the chord does not fire; by default, wherever the person types. */
  ignoreTarget?: TargetTest
}

interface Registration extends Required<ShortcutOptions> {
  chord: Chord
  handler: (event: KeyboardEvent) => void
}

/** The options of a chord that also fires while the person types. */
export const ALSO_IN_FIELDS: ShortcutOptions = { ignoreTarget: () => false }

const defaultIgnoreTarget: TargetTest = target =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))

let registrations: Registration[] = []

/** Binds a chord until the returned function is called. Of several bindings of one chord the newest wins. */
export function registerShortcut(
  spec: string,
  handler: Registration['handler'],
  { enabled = true, ignoreTarget = defaultIgnoreTarget }: ShortcutOptions = {},
): () => void {
  const registration = { chord: parseChord(spec), handler, enabled, ignoreTarget }
  registrations.push(registration)
  // Adding the same listener again does nothing.
  window.addEventListener('keydown', dispatch)
  return () => {
    registrations = registrations.filter(other => other !== registration)
  }
}

function dispatch(event: KeyboardEvent): void {
  const winner = registrations.findLast(
    ({ enabled, chord, ignoreTarget }) =>
      enabled && matchesChord(event, chord) && !ignoreTarget(event.target),
  )
  if (!winner) return
  event.preventDefault()
  event.stopPropagation()
  winner.handler(event)
}
