/*
 * Measures the mean time of one procedure call from the page, over 200 calls, against a function
 * that the test harness exposes to the page. Both loops run inside the page and wait for each
 * answer before the next call, so they show the delay of a single call and not how many fit side
 * by side.
 */
import type { PageBridge } from '../../src/shared/ipc/page-bridge.ts'
import { startOrvo } from '../../tests/harness/orvo.ts'
import { untilReady } from '../../tests/harness/page/interface.ts'
import { compare } from '../runner.ts'

const CALLS = 200

/**
 * These exist for the type checker alone. The functions given to evaluate run in the page, where
 * `bare` comes from exposeFunction below.
 */
declare const api: PageBridge
declare const bare: (question: string) => Promise<string>

const orvo = await startOrvo()
await untilReady(orvo.page)
await orvo.page.exposeFunction('bare', (question: string) => question)

await compare({
  what: "a procedure's way from the page to its answer, against a bare call from the page into another process",
  ours: () =>
    orvo.page.evaluate(async calls => {
      let answered = () => {}
      // Ids below 0 are free: the interface counts its own requests from 1.
      const stop = api.procedures.onMessage(({ id, kind }) => id === -1 && kind === 'complete' && answered())
      const started = performance.now()
      for (let call = 0; call < calls; call++) {
        // One listener and one id serve all calls, so `answered` must point to the new promise
        // before the request leaves.
        const answer = new Promise<void>(resolve => {
          answered = resolve
        })
        api.procedures.send({ kind: 'op', id: -1, type: 'query', path: 'settings.get', input: null })
        await answer
      }
      const ms = (performance.now() - started) / calls
      stop()
      return ms
    }, CALLS),
  baseline: () =>
    orvo.page.evaluate(async calls => {
      const started = performance.now()
      for (let call = 0; call < calls; call++) await bare('settings.get')
      return (performance.now() - started) / calls
    }, CALLS),
  target: { ms: 2 },
})
await orvo.end()
