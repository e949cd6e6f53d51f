/** Not by "setTimeout": a page that clears all timers there are would end this one too. */
export const pause = (delay: number) => scheduler.postTask(() => {}, { delay })
