import { once } from 'node:events'

/** A DevTools session with a Node process. */
export interface Inspector {
  send<Result>(method: string, params?: object): Promise<Result>
  evaluate<Value>(expression: string): Promise<Value>
  close(): void
}

/** `printed` is the standard error of a process whose inspector is open: it names the address. */
export async function inspect(printed: string): Promise<Inspector> {
  const socket = new WebSocket(/ws:\/\/\S+/.exec(printed)?.[0] ?? '')
  await once(socket, 'open')
  const waiting = new Map<number, (result: never) => void>()
  let sent = 0
  socket.addEventListener('message', ({ data }) => {
    const { id, result } = JSON.parse(data)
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
      const params = { expression, returnByValue: true }
      return (await send<{ result: { value: Value } }>('Runtime.evaluate', params)).result.value
    },
    close: () => socket.close(),
  }
}
