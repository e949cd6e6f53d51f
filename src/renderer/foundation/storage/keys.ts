import { BRAND } from '../../../shared/brand.ts'

const NAMESPACE = BRAND.urlScheme
/** Keys from before the product had its name. People's storage holds them, so they stay. */
const OLD_NAMESPACE = 'quarn'

export const STORAGE_KEYS = {
  appearance: `${NAMESPACE}.appearance`,
  modelTier: `${NAMESPACE}.settings.modelTier`,
  onboardingDone: `${NAMESPACE}.onboarding.done`,
  composerDraftNewTask: `${NAMESPACE}.composerDraft.newTask`,
  lastWorkspace: `${NAMESPACE}.workspace.last`,
  missionLimits: `${NAMESPACE}.mission.limits`,
  newTaskSelectedAgentId: `${OLD_NAMESPACE}.newTask.selectedAgentId`,
  threadContextPaneSizes: `${OLD_NAMESPACE}.threadContextPane.sizes`,
  sidebarWidth: `${OLD_NAMESPACE}.sidebar.width`,
} as const

export const SESSION_KEYS = {
  onboardingRun: `${OLD_NAMESPACE}:onboarding-run`,
} as const

export const storageKeyFor = {
  composerDraftConversation: (conversationId: string) =>
    `${NAMESPACE}.composerDraft.conversation.${conversationId}`,
  /** What "Edit & retry" has put aside of the draft. */
  draftSetAside: (conversationId: string) => `${NAMESPACE}.composerDraft.setAside.${conversationId}`,
  conversationPaneMode: (id: string) => `${OLD_NAMESPACE}.conversationContextPane.draft.${id}.mode`,
}
