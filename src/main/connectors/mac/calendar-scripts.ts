// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

export const CALENDARS_SCRIPT = `
function run() {
  const calendars = Application('Calendar').calendars()
  return JSON.stringify(calendars.map(calendar => ({ name: calendar.name(), writable: calendar.writable() })))
}`

/** The events that overlap the range. Where the limit cuts, it keeps those of the first calendars, not the earliest. */
export const LIST_EVENTS_SCRIPT = `
function run([name, start, end, limit]) {
  const app = Application('Calendar')
  const most = parseInt(limit, 10)
  const overlapping = {
    _and: [{ endDate: { _greaterThan: new Date(start) } }, { startDate: { _lessThan: new Date(end) } }],
  }
  const events = []
  for (const calendar of name ? [app.calendars.byName(name)] : app.calendars()) {
    if (events.length >= most) break
    const calendarName = calendar.name()
    for (const event of calendar.events.whose(overlapping)().slice(0, most - events.length)) {
      events.push({
        id: String(event.uid()),
        title: event.summary(),
        start: event.startDate().toISOString(),
        end: event.endDate().toISOString(),
        allDay: event.alldayEvent(),
        location: event.location(),
        calendar: calendarName,
      })
    }
  }
  return JSON.stringify(events.sort((a, b) => Date.parse(a.start) - Date.parse(b.start)))
}`

export const CREATE_EVENT_SCRIPT = `
function run([name, title, start, end, location, notes]) {
  const app = Application('Calendar')
  const calendar = name ? app.calendars.byName(name) : app.calendars().find(each => each.writable())
  if (!calendar || !calendar.writable()) throw new Error('No writable calendar.')
  const properties = { summary: title, startDate: new Date(start), endDate: new Date(end) }
  if (location) properties.location = location
  if (notes) properties.description = notes
  const event = app.Event(properties)
  calendar.events.push(event)
  return JSON.stringify({ created: true, id: String(event.uid()), title, start, end, calendar: calendar.name() })
}`
