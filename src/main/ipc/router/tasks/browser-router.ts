/*
 * Validates the interface's calls about a task's browser with zod and hands them to
 * `ctx.services.browser`. A call names its browser by `threadId`, and `act`, `find`, `setBounds`
 * and `setVisible` extend that shape with their own fields. The state can be read once with
 * `state` or followed with `events`, which attaches the subscriber to `onEvent` for the same
 * thread. Calls that act on the page or on who controls it go through `explained`, so the
 * service's reason for a failure reaches the person. The searching, layout and disconnecting calls
 * go to the service without that wrapper.
 */
import * as z from 'zod'
import type { BrowserState, PersonBrowserAction } from '../../../../shared/browser.ts'
import { Id } from '../../input-schemas.ts'
import { localProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'
import { withReason } from '../../with-reason.ts'

const ofThread = z.object({ threadId: Id })

/**
 * Both shapes are strict, so a target has exactly one way of naming its element: `{ ref: 'a',
 * selector: 'b' }` has an unknown key for either shape and is rejected.
 */
const target = z.union([
  z.strictObject({ ref: z.string().min(1).max(200) }),
  z.strictObject({ selector: z.string().min(1).max(2000) }),
])
/**
 * There is no minimum, so an empty string is valid input for `fill` and `type`.
 */
const value = z.string().max(50_000)
const tabId = z.string().min(1).max(200)

/**
 * `kind` selects the one shape that is checked, and a key foreign to that shape is an error.
 * `satisfies` makes compilation fail when a shape here is not a `PersonBrowserAction`, but not
 * when the shared type gains a kind that is missing here, so a new kind has to be added in both
 * places.
 */
const action = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('open'), url: z.string().max(4096), newTab: z.boolean().optional() }),
  z.strictObject({ kind: z.literal('back') }),
  z.strictObject({ kind: z.literal('forward') }),
  z.strictObject({ kind: z.literal('reload') }),
  z.strictObject({ kind: z.literal('read'), maxChars: z.int().min(1).max(100_000).optional() }),
  z.strictObject({ kind: z.literal('snapshot'), maxElements: z.int().min(1).max(500).optional() }),
  z.strictObject({ kind: z.literal('click'), target }),
  z.strictObject({ kind: z.literal('fill'), target, value }),
  z.strictObject({ kind: z.literal('type'), target, value }),
  z.strictObject({
    kind: z.literal('press'),
    key: z.string().min(1).max(100),
    modifiers: z
      .array(z.enum(['alt', 'control', 'meta', 'shift']))
      .max(4)
      .optional(),
    target: target.optional(),
  }),
  z.strictObject({ kind: z.literal('screenshot') }),
  z.strictObject({ kind: z.literal('tabList') }),
  z.strictObject({ kind: z.literal('tabSwitch'), tabId }),
  z.strictObject({ kind: z.literal('tabClose'), tabId: tabId.optional() }),
]) satisfies z.ZodType<PersonBrowserAction>

/** The browser's errors are sentences about the page that the person sees, so they are passed on to the interface. */
const explained = <T>(work: () => Promise<T>) => withReason('BAD_REQUEST', work)

/**
 * Defaults are filled in before the service is called: a `find` with only `query: 'tax'` arrives
 * with `forward: true` and `findNext: false`. In `setBounds`, `x` and `y` may be negative, but a
 * width or height of 0 is rejected.
 */
export const browserRouter = router({
  state: localProcedure.input(ofThread).query(({ ctx, input }) => ctx.services.browser.state(input)),
  events: localProcedure
    .input(ofThread)
    .subscription(({ ctx, input, signal }) =>
      subscribe<BrowserState>({ signal, attach: emit => ctx.services.browser.onEvent(input, emit) }),
    ),

  grant: localProcedure
    .input(ofThread)
    .mutation(({ ctx, input }) => explained(() => ctx.services.browser.grant(input))),
  release: localProcedure
    .input(ofThread)
    .mutation(({ ctx, input }) => explained(() => ctx.services.browser.release(input))),
  act: localProcedure
    .input(ofThread.extend({ action }))
    .mutation(({ ctx, input }) => explained(() => ctx.services.browser.act(input))),
  // These bypass the queue of actions, so that they work while a page hangs.
  stop: localProcedure
    .input(ofThread)
    .mutation(({ ctx, input }) => explained(() => ctx.services.browser.stop(input))),
  find: localProcedure
    .input(
      ofThread.extend({
        query: z.string().min(1).max(200),
        forward: z.boolean().default(true),
        findNext: z.boolean().default(false),
      }),
    )
    .mutation(({ ctx, input }) => ctx.services.browser.find(input)),
  findStop: localProcedure.input(ofThread).mutation(({ ctx, input }) => ctx.services.browser.findStop(input)),
  // Takes no address, so that only what the task's browser shows can be opened.
  openExternal: localProcedure
    .input(ofThread)
    .mutation(({ ctx, input }) => explained(() => ctx.services.browser.openExternal(input))),

  setBounds: localProcedure
    .input(ofThread.extend({ x: z.int(), y: z.int(), width: z.int().min(1), height: z.int().min(1) }))
    .mutation(({ ctx, input }) => ctx.services.browser.setBounds(input)),
  setVisible: localProcedure
    .input(ofThread.extend({ visible: z.boolean() }))
    .mutation(({ ctx, input }) => ctx.services.browser.setVisible(input)),
  disconnect: localProcedure
    .input(ofThread)
    .mutation(({ ctx, input }) => ctx.services.browser.disconnect(input)),
})
