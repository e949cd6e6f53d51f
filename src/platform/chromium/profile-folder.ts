import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** The engine would write down what the person types into forms, keys included, and offer to keep their passwords. */
const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
}

/** Makes the folder of a new profile. From then on its preferences are the engine's to keep. */
export function makeProfileFolder(folder: string): void {
  const file = join(folder, 'Default/Preferences')
  if (existsSync(file)) return
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  writeFileSync(file, JSON.stringify(PREFERENCES), { mode: 0o600 })
}
