/*
 * Builds a `Platform` out of plain objects and small classes that live in the test's own process.
 * One `recordCall` closure goes to the app, the profiles, the windows, the utilities and the
 * update client, so their calls end up in one list in the order they were made. Messages and the
 * scheme run the other way: the code under test registers handlers, and the test plays the page
 * through `receive`, `ask` and `request`. State belongs to one call of `fakePlatform`, so two
 * platforms share no calls, answers, profiles or key.
 */
import { PassThrough } from 'node:stream'
import type {
  App,
  AppEvents,
  Platform,
  PowerEvents,
  Scheme,
  Sender,
  UpdateClient,
  UpdateEvents,
  Utility,
  UtilityEvents,
} from './contract.ts'
import { Emitter, mayPass } from './emitter.ts'
import { FakeProfile, FakeWindow, type RecordCall } from './fake-web.ts'
import { fault } from './fault.ts'
import { sealing } from './node/secrets/sealing.ts'

/** What was called, with its arguments: `['outside.openUrl', 'https://example.org']`. */
export type Call = [name: string, ...args: unknown[]]

/**
 * A platform in memory. It keeps every call, its objects raise what a test tells them to, and any member can be
 * replaced to answer otherwise. Dialogs are cancelled unless `answers` holds something for them.
 */
export function fakePlatform() {
  const calls: Call[] = []
  // Arguments are kept by reference: an object that is changed after the call shows its later
  // state in `calls`.
  const recordCall: RecordCall = (...call) => void calls.push(call)
  // One queue serves all the dialogs, first in, first out, whatever their kind. With `[1, '/tmp']`
  // a message box takes 1 and the folder dialog after it gets '/tmp', so answers must be pushed in
  // the order the dialogs open.
  const answers: unknown[] = []
  /** The next answer to a dialog, or what a cancelled one gives. */
  const answer = <T>(cancelled: T): T => (answers.length ? (answers.shift() as T) : cancelled)

  const app = new FakeApp(recordCall)
  // Stays out of the `profiles` map, so `remove` cannot close or drop it.
  const appProfile = new FakeProfile('app', recordCall, app)
  const profiles = new Map<string, FakeProfile>()
  const messages = new FakeMessages()
  const scheme = new FakeScheme()
  const updateClient = new FakeUpdateClient(recordCall)
  // Null until the first `encrypt` makes a key; a `decrypt` before that fails for want of one.
  let key: Buffer | null = null

  // Checked with `satisfies` instead of being annotated, so that tests keep the types of the fake
  // classes and can call `raise`, `receive` or `request` on them.
  const platform = {
    calls,
    answers,
    app,
    messages,
    scheme,
    windows: {
      async open(options) {
        recordCall('windows.open', options)
        return new FakeWindow(appProfile.newPage(), options, recordCall, app)
      },
    },
    profiles: {
      app: appProfile,
      async open(partition) {
        // The same partition gives the same profile until it is removed; after that a new one is
        // made.
        const profile = profiles.get(partition) ?? new FakeProfile(partition, recordCall, app)
        profiles.set(partition, profile)
        return profile
      },
      async remove(partition) {
        recordCall('profiles.remove', partition)
        // The profile leaves the map after it has closed, so an `open` during the closing still
        // gets the old one. A partition that was never opened is merely recorded.
        await profiles.get(partition)?.close()
        profiles.delete(partition)
      },
      async clearCaches() {
        recordCall('profiles.clearCaches')
      },
      async clearApp() {
        recordCall('profiles.clearApp')
      },
    },
    dialogs: {
      async message(box) {
        recordCall('dialogs.message', box)
        return answer(box.cancelId)
      },
      async chooseFolder(options) {
        recordCall('dialogs.chooseFolder', options)
        return answer<string | null>(null)
      },
      async chooseFiles(options) {
        recordCall('dialogs.chooseFiles', options)
        // A cancelled choice of files is an empty list, where the dialogs for a single path give
        // null.
        return answer<string[]>([])
      },
      async saveFile(options) {
        recordCall('dialogs.saveFile', options)
        return answer<string | null>(null)
      },
    },
    clipboard: {
      async writeText(text) {
        recordCall('clipboard.writeText', text)
      },
    },
    notices: {
      supported: true,
      show: notice => recordCall('notices.show', notice),
      setBadge: text => recordCall('notices.setBadge', text),
    },
    outside: {
      async openUrl(url) {
        recordCall('outside.openUrl', url)
      },
      async openFile(path) {
        recordCall('outside.openFile', path)
        return ''
      },
      showInFolder: path => recordCall('outside.showInFolder', path),
      async openAutomationSettings() {
        recordCall('outside.openAutomationSettings')
      },
    },
    power: new Emitter<PowerEvents>(),
    secrets: sealing({
      read: async () => key,
      async keep(made) {
        key = made
      },
    }),
    utility: {
      start(file, options) {
        recordCall('utility.start', file, options)
        // A new utility for every start, yet all of them record under the same names, so `calls`
        // does not tell two apart.
        return new FakeUtility(recordCall)
      },
    },
    updates: { client: async () => updateClient },
    setLog: () => {},
  } satisfies Platform & { calls: Call[]; answers: unknown[] }
  return platform
}

class FakeApp extends Emitter<AppEvents> implements App {
  packaged = false
  version = '0.0.0'
  folder = '/orvo'
  locale = 'en-US'
  versions = { shell: '0.0.0', engine: '', runtime: process.versions.node }
  root = ''
  readonly #recordCall: RecordCall

  constructor(recordCall: RecordCall) {
    super()
    this.#recordCall = recordCall
  }
  async whenReady() {}
  appDataFolder() {
    return '/data'
  }
  setRoot(path: string) {
    this.root = path
  }
  setIdentity(identity: object) {
    this.#recordCall('app.setIdentity', identity)
  }
  /**
   * This process always counts as the first one; a test of a second start replaces this method.
   */
  async claimSingle() {
    return true
  }
  async lockRoot() {}
  setColorScheme(scheme: string) {
    this.#recordCall('app.setColorScheme', scheme)
  }
  keepDumps() {
    this.#recordCall('app.keepDumps')
  }
  quit() {
    // A listener that prevents the event stops the quit, and then no `app.exit` is recorded.
    // Windows are not asked here, as `AppLife` would do. The promise is dropped because waiting
    // for it would hang.
    if (mayPass(event => this.raise('quit-asked', event))) void this.exit(0)
  }
  /** Never settles, since the real process would have ended. */
  exit(code: number) {
    this.#recordCall('app.exit', code)
    return new Promise<never>(() => {})
  }
  relaunch() {
    this.#recordCall('app.relaunch')
  }
  async endEngines() {
    this.#recordCall('app.endEngines')
  }
}

class FakeMessages {
  readonly #listeners = new Emitter<Record<string, [Sender, unknown]>>()
  readonly #handlers = new Map<string, (sender: Sender, payload: unknown) => unknown>()

  on(channel: string, listener: (sender: Sender, payload: unknown) => void) {
    // An emitter carries one value for each event, so sender and payload travel as a pair and are
    // taken apart here.
    return this.#listeners.on(channel, ([sender, payload]) => listener(sender, payload))
  }
  answer(channel: string, handler: (sender: Sender, payload: unknown) => unknown) {
    // A channel has one handler at a time, though any number of listeners. The function returned
    // below frees the channel for the next.
    if (this.#handlers.has(channel)) throw fault('BAD_INPUT', `${channel} is answered already.`)
    this.#handlers.set(channel, handler)
    return () => void this.#handlers.delete(channel)
  }
  /** What a page's `bridge.send` does. */
  receive(channel: string, sender: Sender, payload: unknown) {
    this.#listeners.raise(channel, [sender, payload])
  }
  /** What a page's `bridge.ask` does. */
  async ask(channel: string, sender: Sender, payload: unknown): Promise<unknown> {
    const handler = this.#handlers.get(channel)
    // The method is async, so this reaches the caller as a rejection, as does whatever a handler
    // throws.
    if (!handler) throw new Error(`Nothing answers ${channel}.`)
    return handler(sender, payload)
  }
}

type SchemeHandler = Parameters<Scheme['serve']>[0]

class FakeScheme implements Scheme {
  #handler: SchemeHandler | null = null

  serve(handler: SchemeHandler) {
    // A later handler replaces the earlier one without an error.
    this.#handler = handler
    return () => {
      this.#handler = null
    }
  }
  rewriteHeaders() {}
  /** What a page's request of an `app:` address gets; null when nobody serves it. */
  async request(url: string, method = 'GET') {
    return this.#handler?.({ method, url }) ?? null
  }
}

class FakeUtility extends Emitter<UtilityEvents> implements Utility {
  pid: number | undefined = 1
  /**
   * A real stream, so a test can write to it what the program would have printed.
   */
  readonly stderr = new PassThrough()
  readonly #recordCall: RecordCall

  constructor(recordCall: RecordCall) {
    super()
    this.#recordCall = recordCall
  }
  post(text: string) {
    this.#recordCall('utility.post', text)
  }
  /**
   * Records and no more: no event follows, so a test that needs the program to end raises that
   * itself.
   */
  kill() {
    this.#recordCall('utility.kill')
  }
}

class FakeUpdateClient extends Emitter<UpdateEvents> implements UpdateClient {
  log: UpdateClient['log'] = () => {}
  readonly #recordCall: RecordCall

  constructor(recordCall: RecordCall) {
    super()
    this.#recordCall = recordCall
  }
  setFeed(url: string, options: { development: boolean }) {
    this.#recordCall('updates.setFeed', url, options)
  }
  /**
   * Typed by the contract, since a bare null would narrow the type and keep a test from assigning
   * a check that finds an update.
   */
  async check(): ReturnType<UpdateClient['check']> {
    this.#recordCall('updates.check')
    return null
  }
  quitAndInstall() {
    this.#recordCall('updates.quitAndInstall')
  }
}
