import { COLUMNS } from './columns-script.ts'

// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

/** Two accounts may each have a "Calendar", of which one cannot be written. */
const CALENDARS = `
function calendarsNamed(name) {
  const found = Application('Calendar').calendars().filter(calendar => !name || calendar.name() === name)
  if (name && found.length === 0) throw new Error('No such calendar. (-1728)')
  return found
}`

export const CALENDARS_SCRIPT = `
function main() {
  const calendars = Application('Calendar').calendars()
  return JSON.stringify(calendars.map(calendar => ({ name: calendar.name(), writable: calendar.writable() })))
}`

/**
 * The events that overlap the range, earliest first, then the series that may. Calendar lists a series once, at its
 * first date, however long it has gone on; which days its rule gives is left to the reader. "UNTIL" names a day in the
 * calendar's own time zone, hence a day's grace; how far "COUNT" reaches cannot be told here. The rule knows nothing of
 * the days that were taken out.
 */
export const LIST_EVENTS_SCRIPT = `${CALENDARS}${COLUMNS}
function main([name, start, end, limit]) {
  const [from, to] = [new Date(start), new Date(end)]
  const dayBefore = new Date(from - 86400000).toISOString().slice(0, 10).replace(/-/g, '')
  const hasEnded = rule => (/UNTIL=([0-9]{8})/.exec(rule) || [])[1] < dayBefore

  const found = []
  for (const calendar of calendarsNamed(name)) {
    const calendarName = calendar.name()
    const rows = calendar.events
    const [ids, starts, ends, rules] = columnsOf(rows, 'uid', 'startDate', 'endDate', 'recurrence')
    ids.forEach((id, i) => {
      const rule = rules[i] || null
      const mayOverlap = rule ? !hasEnded(rule) : ends[i] > from
      if (mayOverlap && starts[i] < to) {
        found.push({ rows, id, start: starts[i], end: ends[i], rule, calendar: calendarName })
      }
    })
  }
  found.sort((a, b) => Boolean(a.rule) - Boolean(b.rule) || a.start - b.start)

  const most = parseInt(limit, 10)
  const events = found.slice(0, most).map(({ rows, id, start, end, rule, calendar }) => {
    const event = rows.byId(id)
    return {
      id: String(id),
      title: event.summary(),
      start: start.toISOString(),
      end: end.toISOString(),
      allDay: event.alldayEvent(),
      location: event.location(),
      calendar,
      ...(rule && { repeating: true, rule, excludedDates: event.excludedDates() || [] }),
    }
  })
  return JSON.stringify({ events, truncated: found.length > most })
}`

export const CREATE_EVENT_SCRIPT = `${CALENDARS}
function main([name, title, start, end, location, notes]) {
  const calendar = calendarsNamed(name).find(each => each.writable())
  if (!calendar) throw new Error('No writable calendar.')
  const properties = { summary: title, startDate: new Date(start), endDate: new Date(end) }
  if (location) properties.location = location
  if (notes) properties.description = notes
  const event = Application('Calendar').Event(properties)
  calendar.events.push(event)
  return JSON.stringify({ created: true, id: String(event.uid()), title, start, end, calendar: calendar.name() })
}`
