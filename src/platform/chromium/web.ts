import type { Clipboard, Dialogs, Messages, Notices, Page, Profiles, Scheme, Windows } from '../contract.ts'
import { createDesktopServices } from './dialogs/desktop-services.ts'
import { EnginePool, type EnginePoolOptions, type Engines } from './engines/engine-pool.ts'
import { EngineProfiles } from './engines/profile.ts'
import { MessageRouter } from './messaging/message-router.ts'
import { AppScheme } from './network/app-scheme.ts'
import { WindowManager } from './windows/window-manager.ts'

export interface WebOptions extends Omit<EnginePoolOptions, 'scheme'> {
  /** The application's version, which the bridge passes to the page. */
  version: string
  pageMade(page: Page): void
  windowsGone(): void
  /** The person brought the hidden window back, from the dock or the task bar. */
  activated(): void
  /** The main window's engine has crashed, or the person pressed the quitting keys in it. */
  quit(): void
}

/**
 * The part of the platform that Chromium provides, driven over the DevTools protocol (`cdp/`). `engines/` starts and
 * ends the processes. `network/` intercepts their requests, so that no document loads that nobody allowed. `pages/`
 * drives one page, with the help of the content script that runs inside it (`injected/`), and `messaging/` carries the
 * messages between `bridge.ts` and the main process. `windows/` is the main window, `views/` the web pages embedded in
 * it, and `dialogs/` the message boxes and file dialogs.
 */
export interface Web {
  engines: Engines
  windows: Windows
  profiles: Profiles
  scheme: Scheme
  messages: Messages
  desktop: { dialogs: Dialogs; clipboard: Clipboard; notices: Notices }
  /** Raises `closing` on the open window, as a quit does; returns whether nobody prevented it. */
  windowsMayClose(): boolean
}

export function createWeb(options: WebOptions): Web {
  const scheme = new AppScheme()
  const messages = new MessageRouter()
  const engines = new EnginePool({ ...options, scheme })
  const desktop = createDesktopServices(engines)
  const profiles = new EngineProfiles(engines, options.root, { ...desktop, pageMade: options.pageMade })
  const windows = new WindowManager({
    ...options,
    engines,
    profile: profiles.app,
    receive: (sender, message, reply) => messages.receive(sender, message, reply),
  })
  return { engines, windows, profiles, scheme, messages, desktop, windowsMayClose: () => windows.mayClose() }
}
