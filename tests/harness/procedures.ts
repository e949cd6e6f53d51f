import type { Page } from 'playwright-core'
import { deserialize, type SuperJSONResult } from 'superjson'
import type { PageBridge } from '../../src/shared/ipc/page-bridge.ts'
import type { ProcedureType, ServerMessage } from '../../src/shared/ipc/procedure-messages.ts'

// What the function below finds in the page that runs it.
declare const api: PageBridge

/** Calls a procedure from the page, as the interface does, and answers all that the page heard of it. */
export const call = (
  page: Page,
  type: ProcedureType,
  path: string,
  json?: object,
): Promise<ServerMessage[]> =>
  page.evaluate(
    ({ type, path, json }) =>
      new Promise<ServerMessage[]>(resolve => {
        const heard: ServerMessage[] = []
        // Ids below 0 are free: the interface counts its own requests from 1.
        const id = -Math.ceil(Math.random() * 1e9)
        const stop = api.procedures.onMessage(message => {
          if (message.id !== id) return
          heard.push(message)
          if (message.kind !== 'complete' && message.kind !== 'error') return
          stop()
          resolve(heard)
        })
        api.procedures.send({ kind: 'op', id, type, path, input: json ? { json } : null })
      }),
    { type, path, json },
  )

/** The same for a caller who wants the value: a failure is thrown with its sentence and its `code`. */
export async function callProcedure<T>(
  page: Page,
  type: 'query' | 'mutation',
  path: string,
  input?: object,
): Promise<T> {
  const [first] = await call(page, type, path, input)
  if (first?.kind === 'data') return deserialize<T>(first.data as SuperJSONResult)
  if (first?.kind !== 'error') throw new Error(`${path} was cancelled.`)
  throw Object.assign(new Error(first.error.message), { code: first.error.data.code })
}

/** The value with which a subscription begins, such as the cards of "approvals.pending". */
export async function firstValue<T>(page: Page, path: string, json?: object): Promise<T> {
  const data = await page.evaluate(
    ({ path, json }) =>
      new Promise(resolve => {
        const id = -Math.ceil(Math.random() * 1e9)
        const stop = api.procedures.onMessage(message => {
          if (message.id !== id || message.kind !== 'data') return
          stop()
          api.procedures.send({ kind: 'abort', id })
          resolve(message.data)
        })
        api.procedures.send({ kind: 'op', id, type: 'subscription', path, input: json ? { json } : null })
      }),
    { path, json },
  )
  return deserialize<T>(data as SuperJSONResult)
}
