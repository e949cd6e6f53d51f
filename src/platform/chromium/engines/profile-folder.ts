import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../../node/replace-file.ts'

/** The engine would write down what the person types into forms, keys included, and offer to keep their passwords. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
}

/**
 * Makes the folder of a new profile; from then on its preferences are the engine's to keep. It fails on a full disk, so
 * a box does without: it must be able to tell the person of that, and takes no keys.
 */
export function makeProfileFolder(folder: string): void {
  const file = join(folder, 'Default/Preferences')
  if (existsSync(file)) return
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  replaceFileSync(file, JSON.stringify(PREFERENCES))
}
