import type { BrowserActor, BrowserControl } from '../../shared/browser.ts'
import { BrowserServiceError } from './errors.ts'

const canBrowserActorPerform = (actor: BrowserActor, control: BrowserControl) =>
  actor === 'human' || control === 'agent'

/** The agent can give control to the person, and never take it. */
const canBrowserActorSetControl = (actor: BrowserActor, next: BrowserControl) =>
  actor === 'human' || next === 'human'

/**
 * Who may act in one task's browser. Control can change while an action waits for an approval or a page, and nothing
 * cancels the action then. Instead it remembers the epoch at which it began, and asks again after every wait. The same
 * goes for the agent's turn, which the person can stop while its actions run or still wait in the queue.
 */
export class Control {
  value: BrowserControl = 'agent'
  /** Rises with every `set`, also one that changes nothing. */
  epoch = 0
  /** Rises when a turn of the agent ends. */
  turn = 0
  closed = false

  set(next: BrowserControl, actor: BrowserActor): void {
    if (!canBrowserActorSetControl(actor, next)) {
      throw new BrowserServiceError(
        'CONTROL_DENIED',
        'Only a human can grant agent control or clear a takeover.',
      )
    }
    this.value = next
    this.epoch++
  }

  assertActor(actor: BrowserActor, { epoch = this.epoch, turn = this.turn } = {}): void {
    if (this.closed) throw taskDisconnected()
    if (actor === 'agent' && turn !== this.turn) {
      throw new BrowserServiceError('TURN_ENDED', 'The turn that asked for this has ended.')
    }
    if (epoch !== this.epoch) {
      throw new BrowserServiceError(
        'CONTROL_CHANGED',
        'Browser control changed while the action was running.',
      )
    }
    if (!canBrowserActorPerform(actor, this.value)) {
      throw new BrowserServiceError('CONTROL_DENIED', 'The browser is under human control or takeover.')
    }
  }
}

export const taskDisconnected = () =>
  new BrowserServiceError('TASK_DISCONNECTED', 'The browser task was disconnected.')
