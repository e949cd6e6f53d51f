/*
 * Routes each incoming message by its channel. One without `ask` goes to all listeners of the
 * channel and gets no reply; one with `ask` goes to the channel's single handler, whose result or
 * failure returns as an envelope with the same number.
 */
import type { Messages, Sender } from '../contract.ts'
import { fault } from '../fault.ts'
import { log } from '../log.ts'
import { type Envelope, envelope, quoted } from './envelope.ts'

type Listener = Parameters<Messages['on']>[1]
type Handler = Parameters<Messages['answer']>[1]

/** The main process's end of the messages, for all pages. */
export class Switchboard implements Messages {
  readonly #listeners = new Map<string, Set<Listener>>()
  readonly #handlers = new Map<string, Handler>()

  on(channel: string, listener: Listener): () => void {
    const list = this.#listeners.get(channel) ?? new Set()
    // `add` returns the set itself, so this stores a new set and leaves a known one in place.
    this.#listeners.set(channel, list.add(listener))
    return () => list.delete(listener)
  }

  answer(channel: string, handler: Handler): () => void {
    if (this.#handlers.has(channel)) throw fault('BAD_INPUT', `Something answers ${channel} already.`)
    this.#handlers.set(channel, handler)
    return () => {
      // An undo function called late must not remove a handler that has since taken the channel.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel)
    }
  }

  /** @param reply Posts an envelope to the document that asked, or to nobody. */
  receive(
    sender: Sender,
    message: Extract<Envelope, { channel: string }>,
    reply: (text: string) => void,
  ): void {
    const { channel, payload, ask } = message
    // Compared with undefined because 0 is a number to answer too.
    if (ask !== undefined) {
      void this.#settle(sender, channel, payload, `"answer":${ask}`).then(reply)
      return
    }
    for (const listener of this.#listeners.get(channel) ?? []) {
      // One failing listener must not keep the message from the rest.
      try {
        listener(sender, payload)
      } catch (error) {
        log('error', 'platform.listener_failed', { name: channel, error })
      }
    }
  }

  async #settle(sender: Sender, channel: string, payload: unknown, head: string): Promise<string> {
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`Nothing answers ${channel}.`)
      // Awaited inside the `try`, so a rejected handler and a result that `envelope` refuses both
      // become an error reply.
      return envelope(head, await handler(sender, payload))
    } catch (error) {
      return `{${head},"error":${quoted(error instanceof Error ? error.message : String(error))}}`
    }
  }
}
