/*
 * Lists calendars and events and creates events through version 3 of the Google Calendar API. Both
 * operations with a time range share the start and end fields and the rule that the end comes
 * later, which is tested as part of input validation. The run methods then convert the times with
 * utcText, and the result functions reduce Google's answers to a few fields. Lists are paged by
 * token.
 */
import * as z from 'zod'
import { CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { integer, pathSegment, text } from '../inputs/fields.ts'
import { DATES_NEED_A_TIME, instant, isTimeZone, parseInstant, utcText } from '../inputs/instant.ts'
import { read, write } from '../operation-table.ts'
import { fieldsOf, filledOrNull, hasId, listOf } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import { jsonRequest, withQuery } from './requests.ts'

/**
 * "primary" is Google's alias for the user's main calendar, so leaving out the id works without
 * listing calendars first.
 */
const CALENDAR_ID = pathSegment(text(1, 500)).default('primary')
/**
 * abort ends validation at a bad zone. Without it, endsAfterStart would still run on the whole
 * object and hand the unknown zone to parseInstant.
 */
const TIME_ZONE = text(1, 100).refine(isTimeZone, {
  error: 'Expected a time zone such as Europe/Paris.',
  abort: true,
})
const RANGE = { start: instant(), end: instant() }
const PAGE = { maxResults: integer(1, 250).default(100), pageToken: text(1, 1000).optional() }

const OPERATIONS: CloudOperation[] = [
  read('calendars.list', {
    title: 'List calendars',
    description: 'Lists calendars visible to the connected Google account.',
    input: z.strictObject(PAGE),
    // The input goes into the query whole, because its keys are already Google's parameter names.
    // A field added to PAGE would therefore be sent here as well.
    async run(api, input) {
      const page = fieldsOf(await api.request(withQuery('/calendar/v3/users/me/calendarList', input)))
      return {
        calendars: listOf(page.items).map(calendarResult).filter(hasId),
        nextPageToken: filledOrNull(page.nextPageToken),
      }
    },
  }),
  read('events.list', {
    title: 'List events',
    description: `Lists events in a time range. ${DATES_NEED_A_TIME}`,
    input: z
      .strictObject({ calendarId: CALENDAR_ID, ...RANGE, ...PAGE })
      .refine(endsAfterStart, 'Event range end must be after start.'),
    // Google compares timeMin with an event's end and timeMax with its start, so events that
    // merely overlap the range are included: 9:00 to 12:00 also finds one from 8:30 to 9:30.
    // Ordering by startTime is allowed only with singleEvents, which also turns a recurring event
    // into its separate occurrences.
    async run(api, { calendarId, start, end, maxResults, pageToken }) {
      const path = withQuery(eventsPath(calendarId), {
        timeMin: utcText(start),
        timeMax: utcText(end),
        maxResults,
        singleEvents: true,
        orderBy: 'startTime',
        showDeleted: false,
        pageToken,
      })
      const page = fieldsOf(await api.request(path))
      return {
        events: listOf(page.items).map(eventResult).filter(hasId),
        nextPageToken: filledOrNull(page.nextPageToken),
        timeZone: filledOrNull(page.timeZone),
      }
    },
  }),
  write('events.create', {
    title: 'Create an event',
    description: `Creates an event without attendees. ${DATES_NEED_A_TIME}`,
    allowTaskGrant: true,
    input: z
      .strictObject({
        calendarId: CALENDAR_ID,
        title: text(1, 500),
        ...RANGE,
        timeZone: TIME_ZONE.optional(),
        location: text(0, 500).optional(),
        description: text(0, 20_000).optional(),
      })
      .refine(endsAfterStart, 'Event end must be after start.'),
    // utcText gets the same zone that endsAfterStart used, so the check and the request start from
    // the same reading of the input. Empty location and description texts become undefined and so
    // are left out of the event.
    async run(api, { calendarId, title, start, end, timeZone, location, description }) {
      const request = jsonRequest('POST', {
        summary: title,
        start: { dateTime: utcText(start, timeZone), timeZone },
        end: { dateTime: utcText(end, timeZone), timeZone },
        location: location || undefined,
        description: description || undefined,
      })
      // sendUpdates=none keeps Google from mailing notifications about the new event.
      return eventResult(await api.request(`${eventsPath(calendarId)}?sendUpdates=none`, request))
    },
  }),
]

const GOOGLE_CALENDAR: CloudService = {
  id: 'google-calendar',
  api: { apiBase: CONNECTOR_ORIGINS.google, errorPrefix: 'GOOGLE_CALENDAR' },
  scopes: ['calendar.readonly', 'calendar.events'],
  genericAccountLabel: 'Google account',
  operations: OPERATIONS,
}

export class GoogleCalendarConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(GOOGLE_CALENDAR, options)
  }
}

/**
 * Calendar ids may contain "#" and "@". Unencoded, a "#" would start a fragment, and the rest of
 * the path would never reach Google.
 */
function eventsPath(calendarId: string): string {
  return `/calendar/v3/calendars/${encodeURIComponent(calendarId)}/events`
}

/**
 * Used for the listed range, which has no timeZone, and for new events, where it is optional. The
 * comparison is strict, so a range from 10:00 to 10:00 is refused.
 */
function endsAfterStart({
  start,
  end,
  timeZone,
}: {
  start: string
  end: string
  timeZone?: string
}): boolean {
  return parseInstant(end, timeZone) > parseInstant(start, timeZone)
}

/**
 * Google sends primary just for the main calendar, so its absence means false.
 */
function calendarResult(answer: unknown) {
  const calendar = fieldsOf(answer)
  return {
    id: filledOrNull(calendar.id),
    name: filledOrNull(calendar.summary),
    description: filledOrNull(calendar.description),
    primary: calendar.primary === true,
    accessRole: filledOrNull(calendar.accessRole),
    timeZone: filledOrNull(calendar.timeZone),
  }
}

/**
 * The entry marked self among the attendees is the person's own, and its answer becomes response;
 * an event without such an entry has none. The end of an all-day event is passed on as Google
 * gives it, which is the day after the last one: an event on Monday alone ends on Tuesday.
 */
function eventResult(answer: unknown) {
  const event = fieldsOf(answer)
  const [start, end] = [fieldsOf(event.start), fieldsOf(event.end)]
  const attendees = listOf(event.attendees).map(fieldsOf)
  return {
    id: filledOrNull(event.id),
    title: filledOrNull(event.summary),
    status: filledOrNull(event.status),
    // An invitation that the person has declined or not answered is "confirmed" all the same.
    response: filledOrNull(attendees.find(({ self }) => self)?.responseStatus),
    // An all-day event has only dates.
    start: filledOrNull(start.dateTime) ?? filledOrNull(start.date),
    end: filledOrNull(end.dateTime) ?? filledOrNull(end.date),
    timeZone: filledOrNull(start.timeZone),
    location: filledOrNull(event.location),
    description: filledOrNull(event.description),
    htmlLink: filledOrNull(event.htmlLink),
  }
}
