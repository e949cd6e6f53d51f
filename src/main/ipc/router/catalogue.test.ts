/*
 * Holds the whole list of procedures with their kinds and guards, and compares it with what the
 * router really has. The guard is not read from the code but found by calling each procedure and
 * looking at the sentence it refuses with. A procedure that is added, removed, renamed or moved
 * behind another guard makes the lists differ until CATALOGUE is changed too.
 */
import { expect, test } from 'vitest'
import { catalogue, errorOf, openRouter } from './app-router.fixture.ts'

/** Who may call what: a procedure that becomes public by accident is a hole. */
const CATALOGUE = {
  query: {
    public: `system.info system.serviceNotice system.documentEngine system.runtimeHealth
      auth.session auth.byoKey.status account.status settings.get savedTasks.list savedTasks.runs
      audio.status updates.state usage.window`,
    local: `system.storageNotice system.runtimes.status settings.appearance.get settings.appearance.cssRadiance
      settings.diagnostics settings.privacy.channels
      conversations.list conversations.search conversations.get
      threads.list threads.get threads.items threads.queue
      artifacts.list artifacts.preview artifacts.pages
      browser.state connectors.statuses connectors.cloud memories.list memories.search
      data.purgePreview data.pendingRemoteDeletion`,
  },
  mutation: {
    public: `auth.byoKey.set auth.byoKey.clear auth.byoKey.testConnection
      auth.requestCode auth.verifyCode auth.beginOAuth auth.completeOAuth
      account.refresh settings.update audio.setApiKey audio.clearApiKey audio.testConnection`,
    local: `system.restart system.chooseWorkspace system.runtimeRetry system.runtimes.ensure
      account.requestSignIn account.pollSignIn account.signOut settings.appearance.set
      conversations.create conversations.rename conversations.archive conversations.exportMarkdown
      conversations.delete
      threads.updateSettings threads.setAttended threads.send threads.continue threads.steer
      threads.interrupt threads.undoChange approvals.respond
      artifacts.pickAttachments artifacts.reveal artifacts.open artifacts.export
      browser.grant browser.release browser.act browser.stop browser.find browser.findStop
      browser.openExternal browser.setBounds browser.setVisible browser.disconnect
      connectors.openMacAutomationSettings connectors.setGitHubToken connectors.clearGitHub
      connectors.beginCloudConnect connectors.disconnectCloud
      memories.commit memories.remove
      savedTasks.save savedTasks.update savedTasks.remove savedTasks.runNow
      data.exportAll data.purgeAll audio.transcribe updates.check updates.installNow`,
    account: 'auth.signOut',
  },
  subscription: {
    public: 'system.runtimeHealthWatch auth.watch settings.watch updates.watch',
    local: `system.runtimes.progress settings.appearance.watch conversations.messages threads.watch
      approvals.pending browser.events`,
  },
}

/**
 * Maps a guard's refusal to its name in CATALOGUE. The sentences must match the guards word for
 * word: reword one there, and its procedures would show up here as public.
 */
const GUARDS: Record<string, string> = {
  'This request did not come from the app window.': 'local',
  'Signing in is not available in this build. Use your own provider key instead.': 'account',
}

// Flattens CATALOGUE into lines such as "auth.signOut mutation account". The paths are split at
// white space, so a list that began or ended with a blank would add an empty path.
test('the page finds every procedure, of its kind and behind its guard', async () => {
  const expected = Object.entries(CATALOGUE).flatMap(([type, guards]) =>
    Object.entries(guards).flatMap(([guard, paths]) =>
      paths.split(/\s+/).map(path => `${path} ${type} ${guard}`),
    ),
  )

  const { call } = openRouter('')
  const found = catalogue.map(async ({ path, type }) => {
    // No input is given, which is enough, since a guard speaks before the input is looked at. A
    // public procedure may succeed or complain about its input; neither is a sentence in GUARDS,
    // so it counts as public.
    const refusal = await errorOf(call(path))
    return `${path} ${type} ${GUARDS[refusal?.message ?? ''] ?? 'public'}`
  })
  // Both lists are sorted, so their order does not matter, but a missing, extra or doubled entry
  // does.
  expect((await Promise.all(found)).toSorted()).toEqual(expected.toSorted())
})
