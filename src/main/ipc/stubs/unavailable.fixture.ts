export const UNAVAILABLE = 'This build has no backing service for that yet.'

/** An operation that always fails with one sentence. */
export const failing = (sentence: string) => (): Promise<never> => Promise.reject(new Error(sentence))
export const unavailable = failing(UNAVAILABLE)

/** Takes listeners and never calls them. */
export const silent = () => () => {}
