import { runInNewContext } from 'node:vm'
import type { JxaRun } from './automation.ts'

/** An object of an app, as plain data. A list of such objects is a collection. */
export type AppObject = Record<string, unknown>

/** The terms of the apps' scripting dictionaries that the scripts may use: per class, its properties and elements. */
const TERMS: Record<string, string[]> = {
  Calendar: ['calendars', 'Event'],
  calendars: ['name', 'writable', 'events'],
  events: [
    'uid',
    'summary',
    'startDate',
    'endDate',
    'alldayEvent',
    'location',
    'description',
    'recurrence',
    'excludedDates',
  ],
  Mail: ['accounts', 'mailboxes', 'inbox', 'OutgoingMessage', 'Recipient'],
  accounts: ['name', 'emailAddresses', 'enabled', 'mailboxes'],
  mailboxes: ['name', 'messages', 'mailboxes'],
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

/** How many events an app answers before the script's time is over. A filter costs one for each object it looks at. */
const PATIENCE = 500

/**
 * Runs scripts against apps made of plain data, which they change in place. As on a Mac, a property is read by calling
 * it, of one object or of a whole collection; an unknown term fails; and a new object has no id until it is put
 * somewhere.
 */
export function scriptableApps(apps: Record<string, AppObject>) {
  const objects = new WeakMap<object, AppObject>()
  let answered = 0
  const answer = <Value>(value: Value, events = 1): Value => {
    answered += events
    if (answered > PATIENCE) throw new Error('AppleEvent timed out. (-1712)')
    return value
  }
  const application = (name: string) => specifier(name, apps[name])

  function specifier(kind: string, object: AppObject | undefined): object {
    const proxy: object = new Proxy(() => proxy, {
      get(_, term: string) {
        assertTerm(kind, term)
        if (!object) throw Object.assign(new Error("Can't get object. (-1728)"), { errorNumber: -1728 })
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
    return () => answer(object[term] ?? null)
  }

  function collection(kind: string, elements: AppObject[]): object {
    const first = (wanted: AppObject) =>
      specifier(
        kind,
        elements.find(element => matches(kind, element, wanted)),
      )
    const members: AppObject = {
      byName: (name: string) => first({ name }),
      byId: (id: string) => first(kind === 'events' ? { uid: id } : { id }),
      whose: (filter: AppObject) => {
        const found = elements.filter(element => matches(kind, element, filter))
        return collection(kind, answer(found, elements.length))
      },
      push: (made: object) =>
        elements.push(Object.assign(objects.get(made) ?? {}, { id: 'new', uid: 'new' })),
    }
    return new Proxy(() => answer(elements.map(element => specifier(kind, element))), {
      get(_, term: string) {
        if (term === 'length') return answer(elements.length)
        if (/^\d+$/.test(term)) return specifier(kind, elements[Number(term)])
        if (term in members) return members[term]
        assertTerm(kind, term)
        return () => answer(elements.map(element => element[term] ?? null))
      },
    })
  }

  return async ({ script, args }: JxaRun): Promise<unknown> => {
    answered = 0
    return JSON.parse(runInNewContext(`${script}; main(args)`, { Application: application, args }))
  }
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
