const REREAD_MS = 60_000

/**
 * Node reads the machine's time zone only when it starts, and would go by the old one for days after a flight. Removing
 * the variable TZ has it read anew, also where there was none.
 */
export function followTimeZone(): void {
  if (process.env.TZ === undefined) setInterval(() => delete process.env.TZ, REREAD_MS).unref()
}
