import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../../node/replace-file.ts'

/** By default an engine keeps its web cache in the system's cache folder, where it would outlive its profile. */
export const cachesOf = (profile: string): string => join(profile, 'Caches')

/** By default the engine stores what the person types into forms, API keys included, and offers to save passwords. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
}

/**
 * For a task's profile. The engine hands `mailto:` and the like to another program, and for a sandboxed frame neither
 * the content script nor request interception hears of that. This is the engine's own list of what may be navigated to.
 */
export const WEB_SCHEMES_ONLY = {
  policy: {
    url_blocklist: ['*'],
    // The engine's PDF viewer is an extension.
    url_allowlist: ['http', 'https', 'about', 'blob', 'data', 'chrome-extension'].map(
      scheme => `${scheme}:*`,
    ),
  },
}

/**
 * For the interface's profile. Whatever the content policy says, the engine connects ahead of time to the hosts of
 * links, frames and preconnect hints, and the name of a host can carry data away. The value 2 means "never".
 */
export const NO_PRECONNECTS = { net: { network_prediction_options: 2 } }

/**
 * Creates a profile folder with our preferences, unless it exists: after the first start the engine maintains them. The
 * dialog engine does without, because this fails on a full disk, which a dialog must be able to report.
 */
export function makeProfileFolder(folder: string, preferences: object = {}): void {
  const file = join(folder, 'Default/Preferences')
  if (existsSync(file)) return
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  replaceFileSync(file, JSON.stringify({ ...PREFERENCES, ...preferences }))
}
