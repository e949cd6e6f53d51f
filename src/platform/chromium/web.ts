import type { Messages, Page, Profiles, Scheme, Windows } from '../contract.ts'
import type { Engines } from './engine.ts'

export interface WebOptions {
  env: Readonly<Record<string, string | undefined>>
  /** The layer's own cache folder, for the profile of the boxes' engine. */
  cache: string
  packaged: boolean
  /** The application's own version, which the page's bridge tells. */
  version: string
  /** The data root; asked when the main window or a task's profile opens, never before. */
  root(): string
  /** Whether the engines write crash dumps into the root. */
  dumps(): boolean
  pageMade(page: Page): void
  windowsGone(): void
  /** The person went back to the hidden window by the system's own way. */
  activated(): void
  /** The main window's engine has crashed, or the person pressed the quitting keys in it. */
  quit(): void
}

/** The web engine's share of the platform. */
export interface Web {
  engines: Engines
  windows: Windows
  profiles: Profiles
  scheme: Scheme
  messages: Messages
  /** Raises `closing` on the open window, as a quit does; answers whether nobody prevented it. */
  windowsMayClose(): boolean
}

export declare function createWeb(options: WebOptions): Web
