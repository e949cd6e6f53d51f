/*
 * Builds the collaborators that procedures expect, without a runtime, an account or a key behind
 * them. Authentication answers with nothing, flags are off, and telemetry drops events but still
 * mints fresh error ids. Settings do work, so a test can update them and watch the change arrive.
 * Each call creates a new settings store.
 */
import { uuidv7 } from '../../../shared/identifiers.ts'
import { DEFAULT_SETTINGS } from '../../../shared/settings/default-settings.ts'
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import type { SettingsAdapter } from '../../settings/index.ts'
import { applyChange } from '../../settings/settings-change.ts'
import type { Collaborators } from '../procedure-context.ts'
import { ABSENT_KEY, createServicesStub } from './services.fixture.ts'

/**
 * `all` hands out a copy, so a test that alters its result does not switch a flag on for others.
 */
const NO_FLAGS = { passwords: false, evals: false, fixtures: false }

/** Takes the runtime's place in tests of the procedures and their transport. */
export function createCollaboratorsStub(): Collaborators {
  return {
    auth: {
      accountSession: () => null,
      bearerToken: async () => null,
      byoKey: async () => ABSENT_KEY,
    },
    settings: createSettingsStoreStub(),
    flags: { enabled: name => NO_FLAGS[name], all: () => ({ ...NO_FLAGS }) },
    telemetry: { event() {}, mintErrorId: () => uuidv7() },
    services: createServicesStub(),
  }
}

/** Settings that are kept in memory only. */
function createSettingsStoreStub(): SettingsAdapter {
  let current = DEFAULT_SETTINGS
  const listeners = new Set<(settings: IpcSettings) => void>()
  return {
    get: () => current,
    async update(patch) {
      // The new value is in place before the listeners run, so one that calls `get` sees it.
      current = applyChange(current, patch)
      for (const listener of listeners) listener(current)
      return current
    },
    onChange(listener) {
      // A set holds a function once, so registering it twice still gives one call, and either
      // unsubscribe ends it.
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}
