import type { Messages, Page, Profiles, Scheme, Windows } from '../contract.ts'
import { AllEngines, type Engines, type EnginesOptions } from './engines/engine-pool.ts'
import { EngineProfiles } from './engines/profile.ts'
import { Switchboard } from './messaging/message-router.ts'
import { AppScheme } from './network/app-scheme.ts'
import { EngineWindows } from './windows/window-manager.ts'

export interface WebOptions extends Omit<EnginesOptions, 'scheme'> {
  /** The application's own version, which the page's bridge tells. */
  version: string
  pageMade(page: Page): void
  windowsGone(): void
  /** The person went back to the hidden window by the system's own way. */
  activated(): void
  /** The main window's engine has crashed, or the person pressed the quitting keys in it. */
  quit(): void
}

/**
 * The web engine's share of the platform. `AllEngines` starts and ends Chromium; `traffic.ts` and `page-roll.ts` see
 * to it that no document loads and no page opens that nobody allowed. `EnginePage` speaks with one page: about where
 * it goes in `navigation.ts`, and through `kit-link.ts` with the kit, our own script inside it, which also carries the
 * messages between `bridge.ts` and the `Switchboard`.
 */
export interface Web {
  engines: Engines
  windows: Windows
  profiles: Profiles
  scheme: Scheme
  messages: Messages
  /** Raises `closing` on the open window, as a quit does; answers whether nobody prevented it. */
  windowsMayClose(): boolean
}

export function createWeb(options: WebOptions): Web {
  const scheme = new AppScheme()
  const messages = new Switchboard()
  const engines = new AllEngines({ ...options, scheme })
  const profiles = new EngineProfiles(engines, options.root)
  const windows = new EngineWindows({
    ...options,
    engines,
    profile: profiles.app,
    receive: (sender, message, reply) => messages.receive(sender, message, reply),
  })
  return { engines, windows, profiles, scheme, messages, windowsMayClose: () => windows.mayClose() }
}
