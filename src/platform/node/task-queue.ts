/**
 * Runs tasks in order, each in its own turn of the event loop, so that what one starts with promises
 * has settled before the next begins. Node itself hands over all messages of one read in one go.
 */
export function ownTurns(): (task: () => void) => void {
  let last = Promise.resolve()
  return task => {
    last = last.then(
      () =>
        new Promise(done =>
          setImmediate(() => {
            // A task that throws is the process's to report; those behind it still run.
            done()
            task()
          }),
        ),
    )
  }
}
