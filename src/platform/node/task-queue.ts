/**
 * Runs tasks in order, each in its own turn of the event loop, so that what one starts with promises
 * has settled before the next begins. Node itself hands over all messages of one read in one go.
 */
export function taskQueue(): (task: () => void) => void {
  let last = Promise.resolve()
  return task => {
    last = last.then(
      () =>
        new Promise(done =>
          setImmediate(() => {
            // Resolved first, so that a task that throws (an uncaught exception) does not block those behind it.
            done()
            task()
          }),
        ),
    )
  }
}
