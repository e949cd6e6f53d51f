/*
 * Turns the untyped arguments of a browser tool call into one `BrowserAction`, without touching
 * the browser. The `action` argument picks the case, and each case reads only the arguments it
 * needs. An unknown action, or a missing ref where an element is needed, throws.
 */
import type { BrowserAction, BrowserTarget, KeyModifier, WaitCondition } from '../../../shared/browser.ts'
import { MAX_INPUT_CHARS, MAX_URL_CHARS } from '../../browser/index.ts'
import {
  optionalRawString,
  requiredBrowserValue,
  requiredString,
  type ToolArguments,
} from '../tools/tool-arguments.ts'

/**
 * Typed as `unknown[]` so that `includes` accepts whatever the caller sent, while `satisfies`
 * still checks the names against `KeyModifier`.
 */
const MODIFIERS: readonly unknown[] = ['alt', 'control', 'meta', 'shift'] satisfies KeyModifier[]

/** Reads the arguments of the browser tool. Numbers are passed on as they are: the browser has its own limits. */
export function browserAction(args: ToolArguments): BrowserAction {
  const kind = requiredString(args, 'action', 40)
  switch (kind) {
    case 'open':
      // Only a literal `true` opens a new tab; the string "true" does not.
      return { kind, url: requiredString(args, 'url', MAX_URL_CHARS), newTab: args.new_tab === true }
    case 'back':
    case 'forward':
    case 'reload':
    case 'screenshot':
      return { kind }
    case 'read':
      return { kind, maxChars: optionalNumber(args.max_chars) }
    case 'snapshot':
      return { kind, maxElements: optionalNumber(args.max_elements) }
    case 'click':
      return { kind, target: browserTarget(args) }
    case 'fill':
    case 'type':
      return {
        kind,
        target: browserTarget(args),
        value: requiredBrowserValue(args, 'value', MAX_INPUT_CHARS),
      }
    // A key can be pressed without a target. Unknown modifiers are dropped without an error:
    // `['shift', 'hyper']` becomes `['shift']`.
    case 'press':
      return {
        kind,
        key: requiredString(args, 'key', 100),
        target: optionalTarget(args),
        modifiers: Array.isArray(args.modifiers)
          ? args.modifiers.filter(name => MODIFIERS.includes(name))
          : undefined,
      }
    // A zero or missing `timeout_ms` falls back to `wait_ms`, and a zero there means no timeout is
    // given. Text with `wait_ms` 2000 becomes a text condition with `timeoutMs` 2000.
    case 'wait': {
      // With a text to wait for, `wait_ms` is the longest time.
      const timeoutMs = optionalNumber(args.timeout_ms || args.wait_ms) || undefined
      return { kind, condition: waitCondition(args), timeoutMs }
    }
    case 'tab_list':
      return { kind: 'tabList' }
    case 'tab_switch':
      return { kind: 'tabSwitch', tabId: requiredString(args, 'tab_id', 200) }
    case 'tab_close':
      return { kind: 'tabClose', tabId: optionalRawString(args, 'tab_id') }
    default:
      throw new Error(`Unknown browser action "${kind}".`)
  }
}

/**
 * The first match wins: text, then duration, then element. A `wait_ms` of 0 still counts as a
 * duration, and a wait with none of the three arguments fails for want of a ref.
 */
function waitCondition(args: ToolArguments): WaitCondition {
  const text = optionalRawString(args, 'wait_text')
  if (text) return { kind: 'text', text }
  if (typeof args.wait_ms === 'number') return { kind: 'duration', ms: args.wait_ms }
  const state = args.wait_state === 'attached' ? 'attached' : 'visible'
  return { kind: 'element', target: browserTarget(args), state }
}

function browserTarget(args: ToolArguments): BrowserTarget {
  const target = optionalTarget(args)
  if (!target) throw new Error('A browser ref is required for that action.')
  return target
}

function optionalTarget(args: ToolArguments): BrowserTarget | undefined {
  const ref = optionalRawString(args, 'ref')
  // An empty ref counts as none, so `browserTarget` rejects it and a key press goes without a
  // target.
  return ref ? { ref } : undefined
}

/**
 * Numbers written as strings are not converted: "5" gives undefined.
 */
const optionalNumber = (value: unknown) => (typeof value === 'number' ? value : undefined)
