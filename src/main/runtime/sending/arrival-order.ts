/**
 * Keeps requests in the order in which they came, although each first has to wait for its own checks: a message with
 * a large attachment would otherwise be overtaken by the next one.
 */
export class ArrivalOrder {
  /** By key: settles when the latest request has begun to act. */
  readonly #latest = new Map<string, Promise<void>>()

  /** Calls `act` after every earlier request of this key has failed or been called. It does not wait for their ends. */
  async run<Checked, Result>(
    key: string,
    check: () => Promise<Checked>,
    act: (checked: Checked) => Promise<Result>,
  ): Promise<Result> {
    const earlier = this.#latest.get(key)
    let releaseNext = () => {}
    const mine = new Promise<void>(resolve => {
      releaseNext = resolve
    })
    this.#latest.set(key, mine)
    try {
      await earlier
      return act(await check())
    } finally {
      if (this.#latest.get(key) === mine) this.#latest.delete(key)
      releaseNext()
    }
  }
}
