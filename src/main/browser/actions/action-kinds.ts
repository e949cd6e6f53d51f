/*
 * Sorts browser actions by their effect, in one table that both the lookup and the type guard
 * read.
 */
import type { BrowserAction } from '../../../shared/browser.ts'

export type BrowserMutation = Extract<BrowserAction, { kind: 'click' | 'fill' | 'type' | 'press' }>
export type BrowserEffect = 'navigation' | 'mutation' | 'tab' | 'read'

const EFFECTS: Record<BrowserAction['kind'], BrowserEffect> = {
  open: 'navigation',
  back: 'navigation',
  forward: 'navigation',
  reload: 'navigation',
  click: 'mutation',
  fill: 'mutation',
  type: 'mutation',
  press: 'mutation',
  tabList: 'tab',
  tabSwitch: 'tab',
  tabClose: 'tab',
  read: 'read',
  snapshot: 'read',
  wait: 'read',
  screenshot: 'read',
}

export const actionEffect = ({ kind }: BrowserAction): BrowserEffect => EFFECTS[kind]

/**
 * The compiler does not check this claim: the kinds marked "mutation" in `EFFECTS` must stay the
 * same as those in `BrowserMutation`.
 */
export const isBrowserMutationAction = (action: BrowserAction): action is BrowserMutation =>
  actionEffect(action) === 'mutation'
