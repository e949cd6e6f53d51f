/** Passed on by the environment, which a relaunched application inherits. */
const VARIABLE = 'ORVO_OPEN_READ_ONLY'

/** Has the application that takes this one's place open the databases only to read from them. */
export function requestReadOnlyStart(): void {
  process.env[VARIABLE] = '1'
}

/** Whether the last application asked for it. The next start is an ordinary one again. */
export function takeReadOnlyRequest(): boolean {
  const requested = process.env[VARIABLE] === '1'
  delete process.env[VARIABLE]
  return requested
}
