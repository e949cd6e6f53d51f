/*
 * Connects the page's scripts with the main process through the injected `orvo`. What the page
 * sends goes as envelopes through one outbox. What arrives is a JSON list, in which an answer
 * settles the promise kept under its number in `asked`, and a channel message goes to that
 * channel's listeners.
 */
import type { MainWorld } from './chromium/injected/main-world.ts'
import { type Envelope, envelope, outbox, quote } from './chromium/messaging/envelope.ts'
import type { Bridge } from './contract.ts'
import { fault } from './fault.ts'

/** What the platform injects for the bridge script: its only way to the main process. */
declare const orvo: MainWorld

const { parse } = JSON
const listeners = new Map<string, Set<(payload: unknown) => void>>()
const asked = new Map<number, { resolve: (payload: unknown) => void; reject: (error: Error) => void }>()
let lastAsk = 0

const post = outbox(list => orvo.emit('post', list))

orvo.onMessages(list => {
  for (const message of parse(list) as Envelope[]) {
    if ('answer' in message) settle(message)
    else if ('channel' in message) dispatch(message.channel, message.payload)
  }
})

function dispatch(channel: string, payload: unknown): void {
  for (const listener of listeners.get(channel) ?? []) {
    // Caught for each listener, so that one that throws keeps neither the others nor the rest of
    // the list from being handled.
    try {
      listener(payload)
    } catch (error) {
      reportError(error)
    }
  }
}

function settle({ answer, payload, error }: Extract<Envelope, { answer: number }>): void {
  const waiting = asked.get(answer)
  // Removed before it is settled: a second answer with this number, or an unknown one, finds
  // nothing and is dropped.
  asked.delete(answer)
  if (error === undefined) waiting?.resolve(payload)
  else waiting?.reject(new Error(error))
}

const answerTo = (id: number) =>
  new Promise<unknown>((resolve, reject) => {
    asked.set(id, { resolve, reject })
  })

/** The page's end of the messages. */
export const bridge: Bridge = {
  os: orvo.os,
  arch: orvo.arch,
  versions: orvo.versions,

  expose(name, value) {
    if (name in window) throw fault('BAD_INPUT', `The page already has a ${name}.`)
    Object.defineProperty(window, name, { value: frozen(value), enumerable: true })
  },

  send(channel, payload) {
    post(envelope(`"channel":${quote(channel)}`, payload))
  },

  on(channel, listener) {
    // A set holds a function once, so adding the same listener twice still calls it once per
    // message.
    const list = listeners.get(channel) ?? new Set()
    listeners.set(channel, list.add(listener))
    return () => list.delete(listener)
  },

  async ask(channel, payload) {
    const id = ++lastAsk
    post(envelope(`"channel":${quote(channel)},"ask":${id}`, payload))
    return answerTo(id)
  },

  pathOf(file) {
    // Shares its counter with `ask`, so a number in `asked` stands for one question or one file,
    // not both.
    const id = ++lastAsk
    orvo.emit('file', file)
    post(`{"file":${id}}`)
    return answerTo(id) as Promise<string>
  },
}

function frozen<T extends object>(value: T): T {
  for (const member of Object.values(value)) {
    if (typeof member === 'object' && member !== null) frozen(member)
  }
  return Object.freeze(value)
}
