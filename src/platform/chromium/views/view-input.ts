import type { Modifier } from '../../contract.ts'

/** The person's input on the surface of a view, with the members of its DOM event. Positions are the view's own. */
export type ViewInput =
  | { type: 'text'; text: string }
  | { type: 'wheel'; x: number; y: number; deltaX: number; deltaY: number; modifiers: Modifier[] }
  | {
      type: 'mouse'
      action: 'down' | 'move' | 'up'
      x: number
      y: number
      button: number
      buttons: number
      clickCount: number
      modifiers: Modifier[]
    }
  | {
      type: 'key'
      action: 'down' | 'up'
      key: string
      code: string
      keyCode: number
      /** What the key types; "" for one that types nothing. */
      text: string
      repeat: boolean
      location: number
      modifiers: Modifier[]
    }
