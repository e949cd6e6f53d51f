import { BRAND } from '../../../shared/brand.ts'

/** One state reads the same in every panel, row and list of connections. */
export const CONNECTION_STATUS = {
  connected: 'Connected',
  notTested: 'Connected · not tested',
  notConnected: 'Not connected',
  notAvailable: 'Not available yet',
  keyRejected: 'Key rejected',
  keyUnavailable: 'Key unavailable on this Mac',
  disconnected: 'Disconnected',
} as const

const keyPanel = {
  ready: CONNECTION_STATUS.notTested,
  validated: CONNECTION_STATUS.connected,
  unavailable: CONNECTION_STATUS.keyUnavailable,
  missing: CONNECTION_STATUS.notConnected,
  replacePlaceholder: 'Replace stored key',
  save: 'Connect',
  saving: 'Saving…',
  remove: 'Remove',
  removing: 'Removing…',
  test: 'Test connection',
  testing: 'Testing…',
} as const

export const provider = {
  ...keyPanel,
  title: 'Anthropic',
  description:
    'Connect your own account. Your key stays securely on this Mac. You get one at console.anthropic.com.',
  label: 'Anthropic API key',
  placeholder: 'sk-ant-…',
  error: 'The provider key could not be updated.',
} as const

export const voice = {
  ...keyPanel,
  title: 'Voice input',
  description:
    'OpenAI transcribes only the recording you submit. Audio stays in memory and is not saved; Anthropic continues to run your tasks.',
  label: 'OpenAI API key',
  placeholder: 'sk-…',
  error: 'The OpenAI key could not be updated.',
} as const

export const connectedApps = {
  title: 'Apps on this Mac',
  description: `Apps ${BRAND.shortName} can use directly on this Mac.`,
  loading: 'Checking connections…',
  error: 'Connection status could not be checked.',
  available: 'Available',
  manage: 'Manage access…',
  managing: 'Opening…',
  permissionNote: `${BRAND.shortName} asks macOS the first time a task needs an app. You can change that access in System Settings.`,
} as const
