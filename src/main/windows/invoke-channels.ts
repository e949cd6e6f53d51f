/*
 * Joins two lists of channel names into one map from name to the kind of sender that may use it.
 * invokeGuard looks a channel up here when a handler is registered, throws if the name is absent,
 * and hands the kind it finds to the sender check on each message. A new channel therefore needs
 * its entry here before anything can answer it.
 */
import type { SenderKind } from './window-registry.ts'

/**
 * Every name under which a page may ever ask us something beside the procedures. Most are reserved: nobody answers
 * them, and nothing else may take them.
 */
const APP_INVOKE_CHANNELS = [
  'app:is-full-screen',
  'app:open-external',
  'app:open-third-party-notices',
  'app:get-platform',
  'app:get-arch',
  'clipboard:write-text',
  'attachments:save-file',
  'attachments:get-path-for-file',
  'attachments:import-dropped-files',
  'file-access:choose-directory',
  'file-access:list-directories',
  'file-access:request-directory-access',
  'file-access:open-privacy-settings',
  'nativeSurface:show',
  'nativeSurface:close',
  'browserProfiles:list-detected',
  'browserProfiles:list',
  'browserProfiles:preview',
  'browserProfiles:import',
  'browserProfiles:complete-onboarding',
  'browserProfiles:set-default',
  'browserProfiles:delete',
  'browserView:connect',
  'browserView:disconnect',
  'browserView:show',
  'browserView:hide',
  'browserView:createTab',
  'browserView:selectTab',
  'browserView:closeTab',
  'browserView:navigate',
  'browserView:goBack',
  'browserView:goForward',
  'browserView:reload',
  'browserView:setAudioMuted',
  'browserView:transferOwner',
  'browserView:subscribe',
  'browserView:unsubscribe',
  'browserOverlay:getSnapshot',
  'thread-export:save-json',
  'debug:capture-window-screenshot',
  'fixtures:list-scenarios',
  'fixtures:start',
  'fixtures:clear',
  'fixtures:snapshot',
]
/**
 * A sender of kind 'app' fails on these with 'kind-mismatch', as a browser tab does on the list
 * above. A name must stand in one list only: the map keeps the later entry, so a duplicate would
 * silently become 'page'.
 */
const PAGE_INVOKE_CHANNELS = [
  'browserDialogs:open',
  'browserPasskeys:is-available',
  'browserPasskeys:create',
  'browserPasskeys:get',
]

/** Who may ask on each of them. */
export const KIND_OF_INVOKE: ReadonlyMap<string, SenderKind> = new Map([
  ...APP_INVOKE_CHANNELS.map(channel => [channel, 'app'] as const),
  ...PAGE_INVOKE_CHANNELS.map(channel => [channel, 'page'] as const),
])
