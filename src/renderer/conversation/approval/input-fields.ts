import type { ParsedAction } from '../../../shared/tasks/approvals.ts'
import { withoutGaps } from './without-gaps.ts'

export interface InputField {
  label: string
  text: string
}

const RECIPIENTS = ['to', 'cc', 'bcc', 'attendees', 'assigneeId']
const WORK_PLACES = ['owner', 'repo', 'base', 'head', 'channel', 'threadTs', 'teamId', 'issueId']
const FOLDERS = ['calendar', 'calendarId', 'list', 'parentPageId', 'pageId', 'parentId', 'fileId']
const TITLES = ['subject', 'title', 'name']
const TIMES = ['start', 'end', 'timeZone', 'due']
/**
 * What decides whether a person agrees: who gets it, where it goes, what it is about and when that is. It comes first,
 * wherever the agent put it: a long text would push it out of sight.
 */
const FIRST = [...RECIPIENTS, ...WORK_PLACES, ...FOLDERS, ...TITLES, ...TIMES]

type ActionWithInput = Extract<ParsedAction, { inputSummary: object }>

/** What a connector or the browser is given, as its card shows it. */
export const inputFieldsOf = (action: ActionWithInput): InputField[] =>
  readFields(action).map(({ label, text }) => ({ label, text: withoutGaps(text) }))

function readFields({ kind, inputSummary }: ActionWithInput): InputField[] {
  if (kind === 'connector') return fieldsOf(inputSummary.text)
  const [element = '', exact = ''] = inputSummary.text.split(/\nExact action: (?=[^\n]*$)/)
  const { value, key, modifiers } = recordOf(exact) ?? {}
  return [
    { label: 'Element', text: element },
    ...(typeof value === 'string' ? [{ label: 'Text', text: value }] : []),
    ...(typeof key === 'string'
      ? [{ label: 'Key', text: [modifiers, key].flat().filter(Boolean).join(' + ') }]
      : []),
  ]
}

function fieldsOf(json: string): InputField[] {
  const input = recordOf(json)
  if (!input) return [{ label: 'Input', text: json }]
  const place = (name: string) => (FIRST.includes(name) ? FIRST.indexOf(name) : FIRST.length)
  return Object.entries(input)
    .sort(([a], [b]) => place(a) - place(b))
    .map(([name, value]) => ({ label: labelOf(name), text: textOf(value) }))
}

function recordOf(json: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(json)
  } catch {
    return undefined // A card that was stored by an earlier version.
  }
}

/** "calendarId" is "Calendar id". */
const labelOf = (name: string): string =>
  name
    .replace(/([a-z])([A-Z])/g, (_, end, start) => `${end} ${start.toLowerCase()}`)
    .replace(/^./, first => first.toUpperCase())

const textOf = (value: unknown): string => {
  if (typeof value === 'string') return value
  const isList = Array.isArray(value) && value.every(entry => typeof entry === 'string')
  return isList ? value.join(', ') : JSON.stringify(value, null, 2)
}
