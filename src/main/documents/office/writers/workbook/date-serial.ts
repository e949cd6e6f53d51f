const EXCEL_EPOCH_OFFSET_DAYS = 25_569
const MS_PER_DAY = 86_400_000

/** Excel counts a 29 February 1900 that never was and knows no day before 1900: earlier serials show wrongly. */
const FIRST_DAY = '1900-03-01'

/** The number by which a workbook knows the day. Undefined for a text that names none; a time of day is dropped. */
export function dateSerial(text: string): number | undefined {
  const day = /^\d{4}-\d\d-\d\d(?=[T ]|$)/.exec(text.trim())?.[0]
  if (!day || day < FIRST_DAY) return undefined
  const date = new Date(day)
  // A 30 February is parsed as a day in March.
  const isReal = date.getUTCDate() === Number(day.slice(-2))
  return isReal ? date.getTime() / MS_PER_DAY + EXCEL_EPOCH_OFFSET_DAYS : undefined
}
