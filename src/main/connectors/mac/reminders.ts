/*
 * Offers the lists and reminders of the Reminders app as connector operations, handing validated
 * input to the scripts by position. An optional field that is left out reaches the script as the
 * empty text, which it takes as the default list, no due date or no notes.
 */
import * as z from 'zod'
import { integer, NO_INPUT, text } from '../inputs/fields.ts'
import { DATES_NEED_A_TIME, instant, utcText } from '../inputs/instant.ts'
import { read, write } from '../operation-table.ts'
import { CONTAINER_NAME, MacConnector, type MacConnectorOptions, type MacOperation } from './mac-connector.ts'
import { CREATE_REMINDER_SCRIPT, LIST_REMINDERS_SCRIPT, LISTS_SCRIPT } from './reminders-scripts.ts'

/**
 * Also written out as 100 in the description of "reminders.list", which has to follow a change
 * here.
 */
const MAX_REMINDERS = 100
/**
 * Longer notes are cut to this length without any mark in the answer.
 */
const MAX_NOTES_CHARS = 2000

const OPERATIONS: MacOperation[] = [
  read('lists.list', {
    title: 'List reminder lists',
    description: 'Lists the reminder lists configured in Reminders on this Mac.',
    input: NO_INPUT,
    run: jxa => jxa(LISTS_SCRIPT),
  }),
  read('reminders.list', {
    title: 'List reminders',
    description:
      'Lists reminders from one list — title, due date, and completion state. Incomplete by default. Gives the first 50, or up to 100 with "limit".',
    input: z.strictObject({
      list: CONTAINER_NAME.optional(),
      completed: z.boolean().default(false),
      limit: integer(1, MAX_REMINDERS).default(50),
    }),
    run: (jxa, { list, completed, limit }) =>
      jxa(LIST_REMINDERS_SCRIPT, list, completed, limit, MAX_NOTES_CHARS),
  }),
  write('reminders.create', {
    title: 'Create a reminder',
    description: `Creates one reminder. ${DATES_NEED_A_TIME}`,
    allowTaskGrant: true,
    input: z.strictObject({
      title: text(1, 500),
      list: CONTAINER_NAME.optional(),
      due: instant('Expected an ISO 8601 date or date-time.').optional(),
      notes: text(0, 10_000).optional(),
    }),
    // Without a due date `due &&` passes undefined on, so `utcText` is called only when there is a
    // date to convert.
    run: (jxa, { title, list, due, notes }) =>
      jxa(CREATE_REMINDER_SCRIPT, title, list, due && utcText(due), notes),
  }),
]

export class MacRemindersConnectorAdapter extends MacConnector {
  constructor(options: MacConnectorOptions = {}) {
    const scopes = ['reminders.read', 'reminders.write']
    super({ id: 'macos-reminders', scopes, operations: OPERATIONS }, options)
  }
}
