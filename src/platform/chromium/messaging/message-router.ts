/*
 * Brings what pages send to whoever registered for the channel. A message without `ask` goes to
 * the listeners; one with it goes to the channel's single handler, and the result or failure
 * returns through `reply` under the same `ask`.
 */
import { errMessage } from '../../../shared/err-message.ts'
import type { Messages, Sender } from '../../contract.ts'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import { type Envelope, envelope, quote } from './envelope.ts'

type Listener = Parameters<Messages['on']>[1]
type Handler = Parameters<Messages['answer']>[1]

/** Routes the messages of all pages to the listeners and handlers of their channels. */
export class MessageRouter implements Messages {
  readonly #listeners = new Emitter<Record<string, [Sender, unknown]>>()
  readonly #handlers = new Map<string, Handler>()

  on(channel: string, listener: Listener): () => void {
    return this.#listeners.on(channel, ([sender, payload]) => listener(sender, payload))
  }

  answer(channel: string, handler: Handler): () => void {
    if (this.#handlers.has(channel)) throw fault('BAD_INPUT', `Something answers ${channel} already.`)
    this.#handlers.set(channel, handler)
    return () => {
      // An undo called late must not remove a handler that has taken the channel since.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel)
    }
  }

  /** @param reply Sends an envelope to the document that asked; dropped once that is gone. */
  receive(
    sender: Sender,
    message: Extract<Envelope, { channel: string }>,
    reply: (text: string) => void,
  ): void {
    const { channel, payload, ask } = message
    // Compared with undefined, so that an `ask` of 0 would still count as a question.
    if (ask === undefined) this.#listeners.raise(channel, [sender, payload])
    else void this.#settle(sender, channel, payload, `"answer":${ask}`).then(reply)
  }

  async #settle(sender: Sender, channel: string, payload: unknown, head: string): Promise<string> {
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`Nothing answers ${channel}.`)
      // Awaited inside the `try`, so a rejection and a result that `envelope` refuses both become
      // error answers.
      return envelope(head, await handler(sender, payload))
    } catch (error) {
      return `{${head},"error":${quote(errMessage(error))}}`
    }
  }
}
