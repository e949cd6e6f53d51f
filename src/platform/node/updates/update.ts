/*
 * Ties the feed in use to the application that an update replaces. A feed downloads an archive and
 * has it unpacked on trial here before it counts as ready; only then does `quitAndInstall` prepare
 * the replacement and quit. Misuse is thrown at once, while failures during the preparation arrive
 * as `error` events.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Offer, UpdateClient, UpdateEvents, Updates } from '../../contract.ts'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import { type Installation, installationOf, replaceAtExit, type Successor, unpack } from './install.ts'
import { Feed } from './update-feed.ts'

/** After this long the person has been told that the restart failed, so a later quit must not install. */
const INSTALL_WITHIN_MS = 45_000

export interface UpdateParts {
  build: { packaged: boolean; version: string; updateKey: string; folder: string }
  env: NodeJS.ProcessEnv
  /** Where the downloaded archive is kept. */
  cache: string
  /**
   * Has to end this process: the replacement waits for its exit.
   */
  quit: () => void
}

export function updates(parts: UpdateParts): Updates {
  const client = new FeedClient(parts)
  return { client: async () => client }
}

class FeedClient extends Emitter<UpdateEvents> implements UpdateClient {
  log: UpdateClient['log'] = () => {}
  readonly #parts: UpdateParts
  /** None in an unpackaged build that names none: it must not replace the work of its developer. */
  readonly #installation: Installation | undefined
  #feed: Feed | undefined

  constructor(parts: UpdateParts) {
    super()
    this.#parts = parts
    const { build, env } = parts
    const target = build.packaged ? build.folder : env.ORVO_UPDATE_TARGET
    this.#installation = target ? installationOf(resolve(target)) : undefined
  }

  setFeed(url: string, { development }: { development: boolean }): void {
    const { build, env, cache } = this.#parts
    // Closing comes before the new feed is made: it deletes the archive, and both feeds keep
    // theirs at the same path.
    this.#feed?.close()
    this.#feed = undefined
    if (!build.packaged && !development) return
    this.#feed = new Feed({
      url,
      key: build.packaged ? build.updateKey : (env.ORVO_UPDATE_KEY ?? ''),
      running: build.version,
      file: join(cache, 'update.tar.gz'),
      tryOut: successor => this.#tryOut(successor),
      raise: (name, event) => this.raise(name, event),
    })
  }

  async check(): Promise<Offer | null> {
    return this.#feed?.check() ?? null
  }

  quitAndInstall(): void {
    const feed = this.#feed
    const installation = this.#installation
    if (!feed?.ready) throw fault('FAILED', 'No update has been downloaded.')
    if (!installation) throw fault('NOT_HERE', 'This build installs updates only into ORVO_UPDATE_TARGET.')
    this.log('info', `Installing ${feed.ready} into ${installation.folder}.`)
    this.#install(feed, installation).catch(error => this.raise('error', error))
  }

  async #install(feed: Feed, installation: Installation): Promise<void> {
    // The clock includes reading and unpacking the archive. If that takes 10 s, 35 s are left for
    // quitting before `cancel` runs. If it takes 50 s, `left` is -5000: the timer fires at once
    // and the application is not quit.
    const giveUpAt = Date.now() + INSTALL_WITHIN_MS
    const cancel = await replaceAtExit(installation, await feed.successor())
    const left = giveUpAt - Date.now()
    setTimeout(cancel, left).unref()
    if (left > 0) this.#parts.quit()
  }

  /** Unpacks on trial, so that a bad archive is reported at the download and not at the restart. */
  async #tryOut(successor: Successor): Promise<void> {
    const folder = join(this.#parts.cache, 'update')
    // `unpack` creates the folder itself and fails when it exists, as it may after a process that
    // ended midway.
    await rm(folder, { recursive: true, force: true })
    try {
      await mkdir(this.#parts.cache, { recursive: true, mode: 0o700 })
      await unpack(successor, folder, this.#installation)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}
