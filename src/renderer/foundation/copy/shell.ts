import { BRAND } from '../../../shared/brand.ts'

export const app = {
  documentTitle: BRAND.name,
  versionLine: (version: string, ring: string) => `Version ${version} (${ring})`,
} as const

export const taskGroups = { 'needs-you': 'Needs you', working: 'Working', ready: 'Recent' } as const

export const notFound = {
  title: 'Nothing lives here',
  body: `That address does not match any screen in ${BRAND.name}.`,
  action: 'Back to New task',
  errorTitle: 'This screen stopped working',
  errorBody: 'The rest of the app is still running. Reload the screen or go back home.',
  errorDetailTitle: 'What went wrong',
  errorReload: 'Reload screen',
} as const

export const shortcuts = {
  newTask: 'New task',
  searchConversations: 'Search tasks',
  toggleSidebar: 'Toggle sidebar',
  goBack: 'Go back',
  goForward: 'Go forward',
  toggleSecondaryPane: 'Toggle panel',
  toggleVoiceInput: 'Toggle voice input',
  cancelRecording: 'Cancel recording',
  focusAddress: 'Focus the address bar',
  reloadPage: 'Reload the page',
  showShortcuts: 'Keyboard shortcuts',
} as const
