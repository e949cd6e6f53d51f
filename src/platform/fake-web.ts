import type { AppEvents, Bounds, Page, PageEvents, Profile, Window, WindowEvents } from './contract.ts'
import { Emitter, mayPass } from './emitter.ts'
import { fault } from './fault.ts'

/** Adds a call and its arguments to the fake platform's `calls`. */
export type RecordCall = (name: string, ...args: unknown[]) => void

export class FakeWindow extends Emitter<WindowEvents> implements Window {
  readonly page: FakePage
  bounds: Bounds
  destroyed = false
  visible = true
  focused = true
  minimised = false
  fullScreen = false
  readonly #recordCall: RecordCall
  readonly #app: Emitter<AppEvents>

  constructor(
    page: FakePage,
    size: { width: number; height: number },
    recordCall: RecordCall,
    app: Emitter<AppEvents>,
  ) {
    super()
    this.page = page
    this.bounds = { x: 0, y: 0, width: size.width, height: size.height }
    this.#recordCall = recordCall
    this.#app = app
    const remove = page.on('loading', ({ on }) => {
      if (on) return
      remove()
      this.raise('painted', {})
    })
  }
  show(options?: object) {
    this.#recordCall('window.show', options)
    this.visible = true
  }
  hide() {
    this.#recordCall('window.hide')
    this.visible = false
  }
  focus() {
    this.#recordCall('window.focus')
  }
  restore() {
    this.minimised = false
  }
  close() {
    if (this.destroyed || !mayPass(event => this.raise('closing', event))) return
    this.destroyed = true
    this.page.close()
    this.raise('closed', {})
    this.#app.raise('windows-gone', {})
  }
  setTitle(title: string) {
    this.#recordCall('window.setTitle', title)
  }
  attach(view: object) {
    this.#recordCall('window.attach', view)
  }
  attachBehind(view: object) {
    this.#recordCall('window.attachBehind', view)
  }
  detach(view: object) {
    this.#recordCall('window.detach', view)
  }
}

let lastPageId = 0

class FakePage extends Emitter<PageEvents> implements Page {
  readonly id = ++lastPageId
  readonly profile: FakeProfile
  url = ''
  title = ''
  isLoading = false
  answersPost = false
  canGoBack = false
  canGoForward = false
  destroyed = false
  /** The rules last set, for a test to ask. */
  mayNavigate: Parameters<Page['setNavigationRule']>[0] = () => false
  newWindow: Parameters<Page['setNewWindowRule']>[0] = () => {}
  /** The paths of the files that were dropped on it. */
  readonly files: string[] = []
  readonly #recordCall: RecordCall

  constructor(profile: FakeProfile, recordCall: RecordCall) {
    super()
    this.profile = profile
    this.#recordCall = recordCall
  }
  async load(url: string) {
    if (this.destroyed) throw fault('CLOSED', 'This page is closed.')
    this.#recordCall('page.load', url)
    this.url = url
    this.raise('navigating', { sameDocument: false })
    for (const on of [true, false]) {
      this.isLoading = on
      this.raise('loading', { on })
      if (on) this.raise('arrived', {})
    }
  }
  reload() {
    this.#recordCall('page.reload')
  }
  goBack() {
    this.#recordCall('page.goBack')
  }
  goForward() {
    this.#recordCall('page.goForward')
  }
  async stop() {
    this.#recordCall('page.stop')
  }
  close() {
    if (this.destroyed) return
    this.destroyed = true
    this.raise('destroyed', {})
  }
  send(channel: string, payload: unknown) {
    if (!this.destroyed) this.#recordCall('page.send', channel, payload)
  }
  setNavigationRule(rule: FakePage['mayNavigate']) {
    this.mayNavigate = rule
  }
  setNewWindowRule(rule: FakePage['newWindow']) {
    this.newWindow = rule
  }
  async run(script: string, options?: object): Promise<unknown> {
    this.#recordCall('page.run', script, options)
    return null
  }
  async press(key: string, modifiers?: string[]) {
    this.#recordCall('page.press', key, modifiers)
  }
  async capture(): ReturnType<Page['capture']> {
    return null
  }
  async find(text: string, options: object) {
    this.#recordCall('page.find', text, options)
    return { matches: 0, current: 0 }
  }
  endFind() {
    this.#recordCall('page.endFind')
  }
  hasFile(path: string) {
    return this.files.includes(path)
  }
}

export class FakeProfile implements Profile {
  readonly partition: string
  readonly pages: FakePage[] = []
  /** The rule last set, for a test to ask. */
  mayUse: Parameters<Profile['setPermissionRule']>[0] = () => false
  readonly #recordCall: RecordCall
  readonly #app: Emitter<AppEvents>

  constructor(partition: string, recordCall: RecordCall, app: Emitter<AppEvents>) {
    this.partition = partition
    this.#recordCall = recordCall
    this.#app = app
  }
  newPage(): FakePage {
    const page = new FakePage(this, this.#recordCall)
    this.pages.push(page)
    this.#app.raise('page-made', { page })
    return page
  }
  setPermissionRule(rule: FakeProfile['mayUse']) {
    this.mayUse = rule
  }
  async newView() {
    const page = this.newPage()
    return {
      page,
      setBounds: (bounds: Bounds) => this.#recordCall('view.setBounds', page.id, bounds),
      setInUse: (inUse: boolean) => this.#recordCall('view.setInUse', page.id, inUse),
    }
  }
  async fetch(url: string): ReturnType<Profile['fetch']> {
    this.#recordCall('profile.fetch', url)
    return { status: 404, type: '', body: null }
  }
  async close() {
    this.#recordCall('profile.close', this.partition)
    for (const page of this.pages.splice(0)) page.close()
  }
}
