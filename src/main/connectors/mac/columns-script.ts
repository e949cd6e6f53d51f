/**
 * A function for the scripts: reads the given properties of all rows at once, the ids first. Each call is one event to
 * the app, so that 1,000 rows asked one by one take minutes, and a whole column a moment. An app may gain or lose a row
 * between two columns: if the ids are others by then, everything is read once more.
 */
export const COLUMNS = `
function columnsOf(rows, idTerm, ...terms) {
  const read = () => [idTerm, ...terms].map(term => rows[term]())
  const columns = read()
  return String(rows[idTerm]()) === String(columns[0]) ? columns : read()
}`
