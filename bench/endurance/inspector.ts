/*
 * Finds a Node inspector's address in the process's output, connects to it and turns its messages
 * into promises. Commands may overlap, because answers are matched to them by number.
 */
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'

const PATIENCE_MS = 60_000

/** A DevTools session with a Node process. */
export interface Inspector {
  send<Result>(method: string, params?: object): Promise<Result>
  evaluate<Value>(expression: string): Promise<Value>
  close(): void
}

/** `printed` answers the standard error of a process whose inspector opens: that names the address. */
export async function inspect(printed: () => string): Promise<Inspector> {
  // The line break is required so that an address printed only in part is not taken for the whole.
  const address = () => /(ws:\/\/\S+)\n/.exec(printed())?.[1]
  for (let waited = 0; !address() && waited < PATIENCE_MS; waited += 50) await sleep(50)
  const socket = new WebSocket(address() ?? '')
  await once(socket, 'open')
  const waiting = new Map<number, (result: never) => void>()
  let sent = 0
  socket.addEventListener('message', ({ data }) => {
    const { id, result } = JSON.parse(data)
    // Events carry no id, so they match no entry and are dropped.
    waiting.get(id)?.(result as never)
    waiting.delete(id)
  })
  const send = <Result>(method: string, params = {}) =>
    new Promise<Result>(resolve => {
      waiting.set(++sent, resolve)
      socket.send(JSON.stringify({ id: sent, method, params }))
    })
  return {
    send,
    async evaluate<Value>(expression: string) {
      // Without `returnByValue` an object would come back as a reference, not as its contents.
      const params = { expression, returnByValue: true }
      return (await send<{ result: { value: Value } }>('Runtime.evaluate', params)).result.value
    },
    close: () => socket.close(),
  }
}
