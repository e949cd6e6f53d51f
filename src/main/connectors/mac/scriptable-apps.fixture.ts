import { runInNewContext } from 'node:vm'
import type { JxaRun } from './automation.ts'

/** An object of an app, as plain data. A list of such objects is a collection. */
export type AppObject = Record<string, unknown>

/** The terms of the apps' scripting dictionaries that the scripts may use: per class, its properties and elements. */
const TERMS: Record<string, string[]> = {
  Calendar: ['calendars', 'Event'],
  calendars: ['name', 'writable', 'events'],
  events: ['uid', 'summary', 'startDate', 'endDate', 'alldayEvent', 'location', 'description'],
  Mail: ['accounts', 'mailboxes', 'inbox', 'OutgoingMessage', 'Recipient'],
  accounts: ['name', 'emailAddresses', 'enabled'],
  mailboxes: ['name', 'messages'],
  messages: ['id', 'subject', 'sender', 'dateReceived', 'readStatus', 'content'],
  outgoingMessages: ['subject', 'content', 'visible', 'toRecipients', 'ccRecipients', 'make', 'send'],
  toRecipients: ['address'],
  ccRecipients: ['address'],
  Reminders: ['lists', 'defaultList', 'Reminder'],
  lists: ['id', 'name', 'reminders'],
  reminders: ['id', 'name', 'completed', 'dueDate', 'body'],
}
const SINGLE_OBJECTS: Record<string, string> = { inbox: 'mailboxes', defaultList: 'lists' }
const CONSTRUCTORS: Record<string, string> = {
  Event: 'events',
  OutgoingMessage: 'outgoingMessages',
  Recipient: 'toRecipients',
  Reminder: 'reminders',
}

/**
 * Runs scripts against apps made of plain data, which they change in place. As on a Mac, a property is read by calling
 * it, an unknown term fails, and a new object has no id until it is put somewhere.
 */
export function scriptableApps(apps: Record<string, AppObject>) {
  const objects = new WeakMap<object, AppObject>()
  const application = (name: string) => specifier(name, apps[name])

  function specifier(kind: string, object: AppObject | undefined): object {
    const proxy: object = new Proxy(() => proxy, {
      get(_, term: string) {
        assertTerm(kind, term)
        if (!object) throw new Error("Can't get object. (-1728)")
        return member(object, term, proxy)
      },
    })
    if (object) objects.set(proxy, object)
    return proxy
  }

  function member(object: AppObject, term: string, self: object): unknown {
    const [single, made] = [SINGLE_OBJECTS[term], CONSTRUCTORS[term]]
    if (single) return specifier(single, object[term] as AppObject)
    if (term in TERMS) return collection(term, elementsOf(object, term))
    if (made) {
      return (properties: AppObject) => {
        for (const name in properties) assertTerm(made, name)
        return specifier(made, { ...properties })
      }
    }
    if (term === 'make') return () => elementsOf(apps.Mail ?? {}, 'outgoingMessages').push(object) && self
    if (term === 'send') return () => Object.assign(object, { sent: !apps.Mail?.offline }).sent
    return () => object[term] ?? null
  }

  function collection(kind: string, elements: AppObject[]): object {
    return Object.assign(() => elements.map(element => specifier(kind, element)), {
      byName: (name: string) =>
        specifier(
          kind,
          elements.find(element => element.name === name),
        ),
      whose: (filter: AppObject) =>
        collection(
          kind,
          elements.filter(element => matches(kind, element, filter)),
        ),
      push: (made: object) =>
        elements.push(Object.assign(objects.get(made) ?? {}, { id: 'new', uid: 'new' })),
    })
  }

  return async ({ script, args }: JxaRun): Promise<unknown> =>
    JSON.parse(runInNewContext(`${script}; run(args)`, { Application: application, args }))
}

function elementsOf(object: AppObject, term: string): AppObject[] {
  object[term] ??= []
  return object[term] as AppObject[]
}

function assertTerm(kind: string, term: string): void {
  if (!TERMS[kind]?.includes(term)) throw new Error(`"${term}" is no term of ${kind}.`)
}

function matches(kind: string, object: AppObject, filter: AppObject): boolean {
  return Object.entries(filter).every(([term, wanted]) => {
    if (term === '_and') return (wanted as AppObject[]).every(part => matches(kind, object, part))
    assertTerm(kind, term)
    if (typeof wanted !== 'object') return object[term] === wanted
    const { _greaterThan, _lessThan } = wanted as AppObject
    return _greaterThan
      ? Number(object[term]) > Number(_greaterThan)
      : Number(object[term]) < Number(_lessThan)
  })
}
