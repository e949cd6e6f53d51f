/*
 * Runs one engine per storage partition and carries session cookies from one run of an engine to
 * the next. `EngineProfiles` turns a partition's name into a folder, starts an engine on it and
 * hands out the same `EngineProfile` until that engine ends. Closing a profile puts its session
 * cookies in a map that the task profiles share, and the next start gives them back to the engine.
 * The interface's own profile is kept apart from the open ones and has its own way of being
 * cleared.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { within } from '../../../node/within.ts'
import type { PermissionAsk, Profile, Profiles, View } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { fetchResource } from '../network/fetch-resource.ts'
import { openView, type ViewOptions } from '../views/open-view.ts'
import type { Engine } from './engine.ts'
import type { EnginePool, GuardedEngine } from './engine-pool.ts'
import { cachesOf } from './profile-folder.ts'

type PermissionRule = Parameters<Profile['setPermissionRule']>[0]
type Granted = 'audioCapture' | 'clipboardReadWrite' | 'clipboardSanitizedWrite'

/** The permissions that the interface's rule can grant. Every other one is denied without asking the rule. */
const GRANTABLE: readonly [PermissionAsk['permission'], PermissionAsk['media'], Granted][] = [
  ['media', ['audio'], 'audioCapture'],
  ['clipboard-read', [], 'clipboardReadWrite'],
  ['clipboard-sanitized-write', [], 'clipboardSanitizedWrite'],
]

/** The cookies that an engine forgets when it ends, most sign-ins among them, by partition. */
type SessionCookies = Map<string, Protocol.Network.Cookie[]>

/** A storage partition (cookies, site data, cache), and the engine that runs on it while it is open. */
export class EngineProfile implements Profile {
  readonly partition: string
  /**
   * Set by `#start` before a task's profile is handed out. Closing does not set it back to null,
   * which is why `open` and `clearApp` also look at `engine.ending`.
   */
  running: GuardedEngine | null = null
  /**
   * Raised before `close` reads the cookies, so that `open` hands out no profile that is on its
   * way out, even while its engine still answers.
   */
  isClosing = false
  readonly #views: ViewOptions
  readonly #sessionCookies: SessionCookies
  #permissionRule: PermissionRule = () => false

  constructor(partition: string, views: ViewOptions, sessionCookies: SessionCookies = new Map()) {
    this.partition = partition
    this.#views = views
    this.#sessionCookies = sessionCookies
  }

  /**
   * A new rule changes nothing that is already granted: it counts when `grantToInterface` next
   * runs.
   */
  setPermissionRule(rule: PermissionRule): void {
    this.#permissionRule = rule
  }

  /** Asks the rule about each permission up front and grants the result: DevTools has no hook for each request. */
  async grantToInterface(engine: Engine): Promise<void> {
    const granted = GRANTABLE.filter(([permission, media]) =>
      this.#permissionRule({ permission, media, url: 'app://app/' }),
    )
    const permissions = granted.map(([, , name]) => name)
    await engine.send('Browser.grantPermissions', { origin: 'https://app', permissions })
  }

  async newView(): Promise<View> {
    return openView(this.#engine(), this, this.#views)
  }

  async fetch(url: string, limits: Parameters<Profile['fetch']>[1]): ReturnType<Profile['fetch']> {
    return fetchResource(this.#engine(), url, limits)
  }

  async close(): Promise<void> {
    if (!this.running) return
    const { engine } = this.running
    this.isClosing = true
    // The cookies have to be read before the engine ends. A request that fails or takes too long
    // gives null, and what was stored earlier then stays; an empty list does replace it.
    const answer = await within(1000, engine.send('Storage.getCookies')).catch(() => null)
    const cookies = answer?.cookies.filter(({ session }) => session)
    if (cookies) this.#sessionCookies.set(this.partition, cookies)
    await engine.end()
  }

  #engine(): GuardedEngine {
    if (!this.running) throw fault('CLOSED', 'This profile is closed.')
    return this.running
  }
}

export class EngineProfiles implements Profiles {
  readonly app: EngineProfile
  readonly #views: ViewOptions
  readonly #engines: EnginePool
  readonly #root: () => string
  readonly #open = new Map<string, Promise<EngineProfile>>()
  readonly #sessionCookies: SessionCookies = new Map()

  constructor(engines: EnginePool, root: () => string, views: ViewOptions) {
    this.app = new EngineProfile('persist:orvo-app', views)
    this.#views = views
    this.#engines = engines
    this.#root = root
  }

  open(partition: string): Promise<Profile> {
    const known = this.#open.get(partition)
    if (known) {
      return known.then(async profile => {
        if (!profile.isClosing && !profile.running?.engine.ending) return profile
        // Its folder is free only once it has closed.
        await profile.close()
        // Goes through the map again, since another caller that waited for the same close may have
        // started the next engine already.
        return this.open(partition)
      })
    }
    const opening = this.#start(partition)
    // The promise is stored before the engine is up, so that two calls in quick succession share
    // one engine on the folder.
    this.#open.set(partition, opening)
    const forget = () => {
      // The entry may by now belong to a newer start, which the end of an older engine must not
      // remove.
      if (this.#open.get(partition) === opening) this.#open.delete(partition)
    }
    // A failed start is forgotten at once, so that the next `open` tries again; otherwise the
    // entry stays until the engine has ended.
    opening.then(({ running }) => running?.engine.ended.then(forget), forget)
    return opening
  }

  async remove(partition: string): Promise<void> {
    // Throws for a bad partition before anything is closed or deleted.
    const folder = this.#folder(partition)
    const open = await this.#open.get(partition)?.catch(() => undefined)
    await open?.close()
    // This has to follow the closing, which stores the session cookies anew.
    this.#sessionCookies.delete(partition)
    await rm(folder, { recursive: true, force: true })
  }

  async clearCaches(): Promise<void> {
    const partitions = join(this.#root(), 'Partitions')
    for (const name of await readdir(partitions)) {
      const partition = `persist:${name}`
      if (partition === this.app.partition || this.#open.has(partition)) continue
      await rm(cachesOf(join(partitions, name)), { recursive: true, force: true })
    }
  }

  async clearApp(): Promise<void> {
    const { running } = this.app
    // Without a live engine the whole folder can go, once an ending one has finished with it. A
    // running engine is asked to empty its own storage instead.
    if (!running || running.engine.ending) {
      await running?.engine.ended
      await rm(join(this.#root(), 'Partitions/orvo-app'), { recursive: true, force: true })
      return
    }
    const { engine, initialTargetId } = running
    const { sessionId } = await engine.send('Target.attachToTarget', {
      targetId: initialTargetId,
      flatten: true,
    })
    const session = engine.session(sessionId)
    await Promise.all([
      session.send('Storage.clearDataForOrigin', { origin: 'https://app', storageTypes: 'all' }),
      session.send('Network.clearBrowserCookies'),
      session.send('Network.clearBrowserCache'),
    ])
    await engine.send('Target.detachFromTarget', { sessionId })
  }

  async #start(partition: string): Promise<EngineProfile> {
    const profile = new EngineProfile(partition, this.#views, this.#sessionCookies)
    profile.running = await this.#engines.startTask(this.#folder(partition))
    // Should the engine refuse them, the person has to sign in again.
    const cookies = this.#sessionCookies.get(partition) ?? []
    // Done before the profile is handed out, so that its first page already loads with these
    // cookies.
    await profile.running.engine.send('Storage.setCookies', { cookies }).catch(() => {})
    return profile
  }

  #folder(partition: string): string {
    // `persist:task-1` gives the folder `Partitions/task-1`. Dots and slashes do not match, so a
    // name cannot lead out of `Partitions`. The app's own partition does match, and is refused
    // separately.
    const name = /^persist:([a-z0-9-]{1,64})$/.exec(partition)?.[1]
    if (!name || partition === this.app.partition) {
      throw fault('BAD_INPUT', `${JSON.stringify(partition)} names no profile of a task.`)
    }
    return join(this.#root(), 'Partitions', name)
  }
}
