/*
 * Offers Calendar on this Mac as three operations: list the calendars, list events, create an
 * event. Each entry pairs an input schema with a `run` that hands a script and its values to
 * `jxa`; the two that take dates share `assertRange` as their check. The adapter at the end only
 * passes this table, an id and the scopes to `MacConnector`.
 */
import * as z from 'zod'
import { ConnectorError } from '../connector-error.ts'
import { integer, NO_INPUT, text } from '../inputs/fields.ts'
import { DATES_NEED_A_TIME, DAY_MS, instant, parseInstant, utcText } from '../inputs/instant.ts'
import { read, write } from '../operation-table.ts'
import { CALENDARS_SCRIPT, CREATE_EVENT_SCRIPT, LIST_EVENTS_SCRIPT } from './calendar-scripts.ts'
import { CONTAINER_NAME, MacConnector, type MacConnectorOptions, type MacOperation } from './mac-connector.ts'

/**
 * Bounds the rows of one answer. A repeating event is one row, however many of its days fall in
 * the range.
 */
const MAX_EVENTS = 200
const MAX_RANGE_DAYS = 120

const OPERATIONS: MacOperation[] = [
  read('calendars.list', {
    title: 'List calendars',
    description: 'Lists the calendars configured in Calendar on this Mac.',
    input: NO_INPUT,
    run: jxa => jxa(CALENDARS_SCRIPT),
  }),
  read('events.list', {
    title: 'List events',
    description: `Lists events between two dates. After them come the repeating events that began before the end of the range, each with its first date, its rule (RRULE) and the dates taken out of it (excludedDates): work out for yourself on which days of the range they fall. ${DATES_NEED_A_TIME}`,
    input: z.strictObject({
      calendar: CONTAINER_NAME.optional(),
      start: instant(),
      end: instant(),
      limit: integer(1, MAX_EVENTS).default(100),
    }),
    check: assertRange,
    // The values must stand in the order in which the script's `main` takes them apart. `utcText`
    // settles the time zone here, so the script gets instants that end in "Z".
    run: (jxa, { calendar, start, end, limit }) =>
      jxa(LIST_EVENTS_SCRIPT, calendar, utcText(start), utcText(end), limit),
  }),
  write('events.create', {
    title: 'Create an event',
    description: `Creates one calendar event. ${DATES_NEED_A_TIME}`,
    allowTaskGrant: true,
    input: z.strictObject({
      calendar: CONTAINER_NAME.optional(),
      title: text(1, 500),
      start: instant(),
      end: instant(),
      location: text(0, 500).optional(),
      notes: text(0, 10_000).optional(),
    }),
    check: assertRange,
    // Without a calendar name the script takes the first writable calendar; an empty location or
    // empty notes are not set at all.
    run: (jxa, { calendar, title, start, end, location, notes }) =>
      jxa(CREATE_EVENT_SCRIPT, calendar, title, utcText(start), utcText(end), location, notes),
  }),
]

export class MacCalendarConnectorAdapter extends MacConnector {
  constructor(options: MacConnectorOptions = {}) {
    const scopes = ['calendar.read', 'calendar.write']
    super({ id: 'macos-calendar', scopes, operations: OPERATIONS }, options)
  }
}

function assertRange({ start, end }: { start: string; end: string }): void {
  // Both texts must have passed `instant` before: a NaN would fail neither comparison below. The
  // result may be a fraction, so an event of one hour counts as 1/24 and passes, while equal times
  // give 0 and are refused.
  const days = (parseInstant(end) - parseInstant(start)) / DAY_MS
  if (days <= 0) throw new ConnectorError('INVALID_RANGE', 'The end of the range must be after its start.')
  if (days > MAX_RANGE_DAYS) {
    const message = `Ask for at most ${MAX_RANGE_DAYS} days at a time; that range covers ${Math.ceil(days)}.`
    throw new ConnectorError('RANGE_TOO_WIDE', message)
  }
}
