/** Makes a queue that runs one piece of work at a time, in the order given. Each caller gets its own work's outcome. */
export function serialQueue(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return work => {
    const outcome = last.then(work)
    // Its caller hears of the failure; the next in line only waits for the end.
    last = outcome.catch(() => {})
    return outcome
  }
}
