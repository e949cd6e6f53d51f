import type { Messages, Page } from '../../platform/contract.ts'
import { FORBIDDEN_TOOLS } from '../../shared/daemon/tool-names.ts'
import { KIND_OF_INVOKE } from './invoke-channels.ts'
import type { ValidateSender } from './validate-sender.ts'

export interface InvokeOptions {
  messages: Pick<Messages, 'answer'>
  validateSender: ValidateSender
  onSenderRejected: () => void
}

/** Registers who answers a channel; returns the function that stops it. */
export type HandleInvoke = (channel: string, handler: (payload: unknown, page: Page) => unknown) => () => void

/** Guards the channels on which pages ask us something: a handler hears only those who may ask. */
export function invokeGuard({ messages, validateSender, onSenderRejected }: InvokeOptions): HandleInvoke {
  const registered = new Set<string>()
  return (channel, handler) => {
    if (FORBIDDEN_TOOLS.some(name => channel.includes(name))) {
      throw new Error(`refusing to register a deleted capability: "${channel}"`)
    }
    if (registered.has(channel)) throw new Error(`duplicate invoke registration: ${channel}`)
    const kind = KIND_OF_INVOKE.get(channel)
    if (!kind) throw new Error(`unknown invoke channel: ${channel}`)

    registered.add(channel)
    const stop = messages.answer(channel, (sender, payload) => {
      if (validateSender(sender, kind).ok) return handler(payload, sender.page)
      onSenderRejected()
      throw new Error('rejected')
    })
    return () => {
      stop()
      registered.delete(channel)
    }
  }
}
