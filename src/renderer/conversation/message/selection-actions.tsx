/*
 * Shows a floating toolbar beside text selected in an answer and turns a press or a typed
 * instruction into a message that quotes that text. The watcher holds the anchor: a selection
 * change sets it, while a scroll, a press outside, Escape or a resize clears it. The toolbar
 * exists only while there is an anchor, and it is rendered into the body, outside the answer. Both
 * the ready-made sentences and the field end in the same callback, which sends the text, clears
 * the selection and closes the toolbar.
 */
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Input } from '../../foundation/kit/fields/input.tsx'
import { useNativeOverlay } from '../../foundation/kit/popups/native-overlay.tsx'
import { placeToolbar, readSelection, type SelectionAnchor, type Size } from './selection-anchor.ts'

const ACTIONS = {
  Explain: 'Explain this part in plainer language:',
  Improve: 'Rewrite this part so it reads better, keeping the meaning:',
  Shorten: 'Make this part shorter without losing anything important:',
  Tone: 'Rewrite this part in a warmer, more direct tone:',
  Grammar: 'Fix any spelling or grammar problems in this part:',
}

/**
 * A key that is missing here gives undefined, which is how the focus handler tells that it should
 * leave the key alone.
 */
const ARROW_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 }

type OnAsk = (text: string) => void

/** A toolbar over text that the person selects in an answer, which sends an instruction about that text. */
export function SelectionActions({ disabled = false, onAsk }: { disabled?: boolean; onAsk: OnAsk }) {
  // Unmounting the watcher, rather than hiding the toolbar, also removes its listeners and forgets
  // the anchor.
  return disabled ? null : <SelectionWatcher onAsk={onAsk} />
}

function SelectionWatcher({ onAsk }: { onAsk: OnAsk }) {
  const toolbar = useRef<HTMLDivElement>(null)
  const [anchor, setAnchor] = useState<SelectionAnchor>()

  useEffect(() => {
    const listening = new AbortController()
    // Scroll events of inner elements don't bubble, so the window hears them only in the capture
    // phase. The shared signal lets one abort remove all five listeners.
    const options = { signal: listening.signal, capture: true }
    const hide = () => setAnchor(undefined)
    // The target can be the document, or no node at all. Before the toolbar is mounted the ref is
    // null, so the result is falsy and the event counts as outside.
    const inToolbar = (target: unknown) => target instanceof Node && toolbar.current?.contains(target)
    // Typing into the toolbar's field moves the page's selection there, and may scroll the field.
    const onSelect = () => inToolbar(document.activeElement) || setAnchor(readSelection(getSelection()))
    document.addEventListener('selectionchange', onSelect, options)
    addEventListener('scroll', ({ target }) => inToolbar(target) || hide(), options)
    addEventListener('pointerdown', ({ target }) => inToolbar(target) || hide(), options)
    addEventListener('keydown', ({ key }) => key === 'Escape' && hide(), options)
    addEventListener('resize', hide, options)
    return () => listening.abort()
  }, [])

  if (!anchor) return null
  const ask = (instruction: string) => {
    onAsk(`${instruction}\n\n> ${anchor.quote}`)
    getSelection()?.removeAllRanges()
    setAnchor(undefined)
  }
  return createPortal(<Toolbar ref={toolbar} anchor={anchor} ask={ask} />, document.body)
}

interface ToolbarProps {
  ref: RefObject<HTMLDivElement | null>
  anchor: SelectionAnchor
  ask: (instruction: string) => void
}

function Toolbar({ ref, anchor, ask }: ToolbarProps) {
  const [instruction, setInstruction] = useState('')
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  // The first render places a toolbar of size zero. The layout effect then measures the real one
  // and renders again before the browser paints, so the first guess isn't seen.
  const place = placeToolbar(anchor, size, { width: innerWidth, height: innerHeight })
  useNativeOverlay(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: its width changes with the room that it is given.
  useLayoutEffect(() => {
    if (ref.current) setSize({ width: ref.current.offsetWidth, height: ref.current.offsetHeight })
  }, [ref, place.maxWidth])

  function onFieldKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    // While an input method is composing, Enter confirms the characters and must not send. A blank
    // instruction is ignored too.
    if (key === 'Enter' && !nativeEvent.isComposing && instruction.trim()) ask(instruction.trim())
  }

  return (
    <div
      ref={ref}
      role="toolbar"
      aria-label="Do something with the selected text"
      className="fixed z-50 flex w-max items-center gap-0.5 overflow-x-auto rounded-lg bg-popover p-1 shadow-md [scrollbar-width:none]"
      style={place}
      onMouseDown={keepSelection}
      onKeyDown={moveFocus}
    >
      {Object.entries(ACTIONS).map(([label, sentence]) => (
        <Button
          key={label}
          variant="ghost"
          size="sm"
          className="rounded-md px-2 text-ui"
          onClick={() => ask(sentence)}
        >
          {label}
        </Button>
      ))}
      <span aria-hidden className="mx-1 h-4 w-px shrink-0 bg-border" />
      <Input
        aria-label="Say what to change about the selected text"
        placeholder="or say what to change…"
        className="h-7 w-44 shrink-0 bg-transparent px-2 text-ui shadow-none md:text-ui"
        value={instruction}
        onChange={event => setInstruction(event.target.value)}
        onKeyDown={onFieldKeyDown}
      />
    </div>
  )
}

/** A press would clear the selection. Only the field needs it, to take the focus. */
function keepSelection(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = ARROW_STEPS[event.key]
  if (!step || event.target instanceof HTMLInputElement) return
  event.preventDefault()
  const controls = [...event.currentTarget.querySelectorAll<HTMLElement>('button, input')]
  // With five buttons and the field, ArrowLeft on the first button gives -1, which `at` reads as
  // the last control, the field. ArrowRight on the fifth gives 5, the field as well. A target that
  // isn't in the list counts as the first. Inside the field the arrows keep moving the caret,
  // because of the early return above.
  const focused = Math.max(0, controls.indexOf(event.target as HTMLElement))
  controls.at((focused + step) % controls.length)?.focus()
}
