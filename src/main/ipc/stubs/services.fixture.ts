/*
 * Supplies a complete `Services` object for tests, with fixed answers in place of real work.
 * Subscriptions use `silent`, and a number of calls that would have to produce real data use
 * `unavailable`. Appearance is the exception to the fixed answers: it remembers what was written,
 * separately for each stub. The task services are imported objects, so all stubs share the same
 * ones.
 */
import type { AccountStatus, SecretStatus } from '../../../shared/accounts.ts'
import type { RuntimeHealth, UpdateState } from '../../../shared/application.ts'
import { BRAND } from '../../../shared/brand.ts'
import { PURGE_CLASS_IDS } from '../../../shared/files.ts'
import { DEFAULT_APPEARANCE } from '../../../shared/settings/default-settings.ts'
import type { Appearance } from '../../../shared/settings/settings.ts'
import { NOTHING_USED } from '../../../shared/usage.ts'
import type { AppearanceService, Services } from '../services.ts'
import { conversations, savedTasks, threads } from './tasks.fixture.ts'
import { failing, silent, UNAVAILABLE, unavailable } from './unavailable.fixture.ts'

/**
 * This and the constants below are returned by reference, so a test that alters an answer would
 * change it for later calls and other stubs.
 */
const HEALTHY: RuntimeHealth = { state: 'healthy', message: null }
/**
 * Exported because the collaborators stub answers `byoKey` with it too, which keeps the two views
 * of the key in agreement.
 */
export const ABSENT_KEY: SecretStatus = { state: 'absent', envelopeVersion: 1, lastValidatedAt: null }
/**
 * Returned by both `status` and `refresh`, so refreshing does not make an account appear.
 */
const NO_ACCOUNT: AccountStatus = {
  state: 'not-configured',
  email: null,
  allowance: null,
  reason: `This build has no ${BRAND.name} account service. Add your own API key in Settings.`,
}
const NO_UPDATES: UpdateState = { phase: 'idle', detail: UNAVAILABLE }

/** Every service with empty answers. They store nothing and call nothing. */
export function createServicesStub(): Services {
  return {
    system: {
      // Platform, architecture and runtime version come from the running process, so tests must
      // not expect fixed values for them; the other fields are constant.
      info: async () => ({
        appName: BRAND.name,
        version: '0.0.0-stub',
        channel: 'dev',
        platform: process.platform,
        arch: process.arch,
        shellVersion: '',
        engineVersion: '',
        runtimeVersion: process.versions.node,
        packaged: false,
        locale: 'en-US',
      }),
      serviceNotice: async () => null,
      chooseWorkspace: async () => null,
      // Accepts any path and returns it unchanged, so creating a task with a folder gets past this
      // step; the refusal of a folder that was not chosen cannot be tested with this stub.
      chosenWorkspace: async path => path,
      // Echoes the requested name, so a caller can match the answer to its request, and reports
      // the runtime as absent without rejecting.
      ensureRuntime: async name => ({
        name,
        state: 'absent',
        version: null,
        bytes: 0,
        verified: { sha256: false, codesign: false, spctl: false },
        message: UNAVAILABLE,
      }),
      documentEngine: async () => ({ available: true, missing: [] }),
      runtimeStatuses: async () => [],
      // Healthy even though `ensureRuntime` reports `absent`, so the two answers must not be used
      // to check each other.
      runtimeHealth: async () => HEALTHY,
      retryRuntime: async () => HEALTHY,
      storageNotice: async () => null,
      restart: async () => {},
      onRuntimeProgress: silent,
      onRuntimeHealth: silent,
    },
    secrets: {
      byoKeyStatus: async () => ABSENT_KEY,
      // Still absent after a key was given: the argument is ignored, so a test cannot set a key
      // and read its status back.
      setByoKey: async () => ABSENT_KEY,
      clearByoKey: async () => {},
      testConnection: async () => ABSENT_KEY,
    },
    account: {
      status: async () => NO_ACCOUNT,
      requestSignIn: failing(`This build has no ${BRAND.name} account service configured.`),
      // Gives the same answer for any handle, so a test needs no earlier sign-in request.
      pollSignIn: async () => ({ state: 'expired' }),
      signOut: async () => {},
      refresh: async () => NO_ACCOUNT,
    },
    savedTasks,
    conversations,
    threads,
    approvals: {
      pending: async () => [],
      onPendingChanged: silent,
      // Refuses by resolving, as the contract allows, so a test can cover the path where a
      // response is not accepted.
      respond: async () => ({ accepted: false, reason: UNAVAILABLE }),
    },
    artifacts: {
      list: async () => [],
      pickAttachments: async () => [],
      importDroppedFiles: async () => [],
      preview: unavailable,
      reveal: async () => {},
      open: async () => {},
      export: async () => ({ exported: false }),
      pages: async () => [],
    },
    browser: {
      state: async () => null,
      onEvent: silent,
      grant: unavailable,
      release: unavailable,
      act: unavailable,
      stop: unavailable,
      // No matches, and so an ordinal of 0 for the active one.
      find: async () => ({ matches: 0, activeMatchOrdinal: 0 }),
      findStop: async () => {},
      openExternal: async () => ({ opened: false }),
      setBounds: unavailable,
      setVisible: unavailable,
      disconnect: async () => {},
    },
    connectors: {
      statuses: async () => [],
      openMacAutomationSettings: async () => ({ opened: false }),
      setGitHubToken: unavailable,
      clearGitHub: unavailable,
      cloud: async () => ({ available: false, connections: [] }),
      beginCloudConnect: unavailable,
      disconnectCloud: unavailable,
    },
    memories: {
      list: async () => [],
      search: async () => [],
      commit: unavailable,
      // Consistent with the empty list: there is nothing to remove.
      remove: async () => ({ removed: false }),
    },
    audio: {
      status: async () => ABSENT_KEY,
      setApiKey: async () => ABSENT_KEY,
      clearApiKey: async () => {},
      testConnection: async () => ABSENT_KEY,
      transcribe: unavailable,
    },
    appearance: createAppearanceStub(),
    updates: {
      state: async () => NO_UPDATES,
      check: async () => NO_UPDATES,
      installNow: async () => NO_UPDATES,
      onState: silent,
    },
    data: {
      exportAll: async () => ({ exported: false, path: null, files: 0, bytes: 0, skipped: 0 }),
      // Lists every purge class with 0 bytes instead of an empty array, so a view has all its rows
      // and their sum agrees with `totalBytes`.
      purgePreview: async () => ({
        classes: PURGE_CLASS_IDS.map(id => ({ id, bytes: 0 })),
        totalBytes: 0,
        workspacePath: '',
        worktreesPath: '',
      }),
      purgeAll: async () => ({ started: false, remoteDeleted: false }),
      pendingRemoteDeletion: async () => null,
    },
    usage: {
      // Returns the requested bounds, so a caller gets an answer for its own window: from 10 to 20
      // comes back as 10 to 20, with no days, no models and zero use.
      window: async ({ from, to }) => ({
        from,
        to,
        total: NOTHING_USED,
        included: NOTHING_USED,
        ownKey: NOTHING_USED,
        days: [],
        models: [],
        firstAt: null,
      }),
    },
  }
}

/** An appearance that is kept in memory only. */
function createAppearanceStub(): AppearanceService {
  // Belongs to one call of this function, so what a test writes does not leak into another stub.
  let current = DEFAULT_APPEARANCE
  const listeners = new Set<(appearance: Appearance) => void>()
  return {
    read: async () => current,
    async write(next) {
      // Stored before the listeners are told. If one of them throws, the write rejects and later
      // listeners are skipped, but `read` already returns the new appearance.
      current = next
      for (const listener of listeners) listener(next)
      return next
    },
    onChange(listener) {
      listeners.add(listener)
      // Removes only this listener, and calling it again does no harm, because deleting a missing
      // entry from a set has no effect.
      return () => listeners.delete(listener)
    },
  }
}
