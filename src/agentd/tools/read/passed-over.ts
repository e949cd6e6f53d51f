export const CLOSED = 'files and folders that are closed to you'

/** Notes what a search did not look into, so that "No match" says no more than is known. */
export class PassedOver {
  /** The number of files after which the search stopped, when there were more. */
  limit: number | undefined
  /** Whether the search has met a file whose name fits the glob. Without a glob every name does. */
  hasFittingName = false
  readonly #counts = new Map<string, number>()

  /** What it was is said in the plural, such as "links". */
  add(what: string, count = 1): void {
    if (count > 0) this.#counts.set(what, (this.#counts.get(what) ?? 0) + count)
  }

  get notes(): string[] {
    const listed = [...this.#counts].sort().map(([what, count]) => `${what} (${count})`)
    return [
      ...(this.hasFittingName ? [] : ['No file fits the glob.']),
      ...(this.limit ? [`Stopped after ${this.limit} files. Narrow it down with path or glob.`] : []),
      ...(listed.length > 0 ? [`Not searched: ${listed.join(', ')}.`] : []),
    ]
  }
}
