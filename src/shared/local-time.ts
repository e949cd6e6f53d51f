/** The time on the person's own clock, which in UTC may be of another day: "2026-01-05 09:30". */
export const localTime = (time: number): string =>
  // Swedish writes it as YYYY-MM-DD hh:mm:ss.
  new Date(time).toLocaleString('sv').slice(0, 16)
