/*
 * Holds the scripts that read and create reminders, as texts whose `main` takes an array of texts
 * and returns JSON. The shared opening finds the list by name, or takes the default list when the
 * name is empty.
 */
import { COLUMNS } from './columns-script.ts'

// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

const LISTS = `
const app = Application('Reminders')
const listNamed = name => (name ? app.lists.byName(name) : app.defaultList())`

export const LISTS_SCRIPT = `${LISTS}
function main() {
  return JSON.stringify(app.lists().map(list => ({ id: String(list.id()), name: list.name() })))
}`

/**
 * The columns run in parallel: `names[i]`, `dues[i]` and `bodies[i]` belong to `ids[i]`. The limit
 * cuts only after whole columns are read, so it shortens the answer, not the reading.
 */
export const LIST_REMINDERS_SCRIPT = `${LISTS}${COLUMNS}
function main([name, completed, limit, maxNotes]) {
  const list = listNamed(name)
  const listName = list.name()
  const rows = list.reminders.whose({ completed: completed === 'true' })
  const [ids, names, dues, bodies] = columnsOf(rows, 'id', 'name', 'dueDate', 'body')
  const reminders = ids.slice(0, parseInt(limit, 10)).map((id, i) => ({
    id: String(id),
    title: names[i],
    completed: completed === 'true',
    due: dues[i] ? dues[i].toISOString() : null,
    notes: (bodies[i] || '').slice(0, parseInt(maxNotes, 10)) || null,
    list: listName,
  }))
  return JSON.stringify(reminders)
}`

/**
 * The id is read only after the push, since a new reminder has none until it is in a list.
 */
export const CREATE_REMINDER_SCRIPT = `${LISTS}
function main([title, name, due, notes]) {
  const list = listNamed(name)
  const listName = list.name()
  const properties = { name: title }
  if (notes) properties.body = notes
  if (due) properties.dueDate = new Date(due)
  const reminder = app.Reminder(properties)
  list.reminders.push(reminder)
  return JSON.stringify({ created: true, id: String(reminder.id()), title, due: due || null, list: listName })
}`
