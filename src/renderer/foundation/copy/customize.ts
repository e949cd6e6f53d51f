import { BRAND } from '../../../shared/brand.ts'
import { formatCount } from '../format/index.ts'
import { CONNECTION_STATUS, connectedApps, provider, voice } from './connections.ts'
import { data, updates } from './updates-and-data.ts'

const rows = {
  fileEdits: {
    title: 'Apply edits without asking',
    description: `Small edits inside the folder you chose apply as ${BRAND.shortName} makes them, and the latest can be undone from Edits; larger ones, deletions and files that run by themselves still ask. When a saved task runs, every edit waits for you. Commands in that folder, which may also delete there, browser actions and reversible app updates can be allowed for one task; in the browser and in connected apps, sends, publishing, deletion and money still ask every time.`,
  },
  web: {
    title: 'Search the web',
    description:
      'New tasks can look things up and open pages. Turn this off and a task works only from what you give it.',
  },
  theme: { title: 'Theme', description: 'Choose light, dark, or follow your Mac.' },
  colors: { title: 'Colors', description: 'Pick an accent that feels right.' },
  model: { title: 'Model', description: 'Choose the default for new tasks.' },
  instructions: {
    title: 'Instructions',
    description: `Anything ${BRAND.shortName} should always know — how you like results, what to avoid. Applies to new tasks.`,
    placeholder: 'Reply in French. Keep memos under a page.',
  },
  notifications: {
    title: 'Notifications',
    description: `${BRAND.shortName} can tell you when a task is waiting on you, and when one finishes while you are away.`,
  },
  notificationSound: {
    title: 'Notification sound',
    description: 'Notifications arrive silently unless you turn this on.',
  },
  help: { title: 'Help', description: 'Guides, known problems, and how to reach us. Opens in your browser.' },
  diagnostics: {
    title: 'Diagnostics',
    description:
      'Copies the version and Mac details a report needs. Nothing is sent anywhere — you choose where it goes.',
  },
  privacy: {
    title: 'Storage',
    description:
      'Task history and generated files stay on this Mac. Your messages and the files a task needs are processed by your selected model provider.',
  },
} as const

const settings = {
  title: 'General',
  subtitle: `Choose how ${BRAND.shortName} works and feels.`,
  error: 'The last settings change could not be saved. The previous value has been restored.',
  rows,
  connectionStatus: CONNECTION_STATUS,
  provider,
  voice,
  updates,
  connectedApps,
  themeOptions: [
    { value: 'system', label: 'System' },
    { value: 'light', label: 'Light' },
    { value: 'dark', label: 'Dark' },
  ],
  notificationOptions: [
    { value: 'off', label: 'Off' },
    { value: 'needed', label: 'When needed' },
    { value: 'all', label: 'Everything' },
  ],
  data,
  loading: 'Loading your settings…',
  helpAction: 'Open',
  diagnosticsAction: 'Copy',
  diagnosticsCopied: 'Copied',
  customizeColors: 'Customize colors',
  colorSwatchLabel: (hex: string) => `Accent ${hex}. Opens the theme editor.`,
  presetSwatch: (number: number) => `Use accent preset ${number}`,
  presetsLabel: 'Accent presets',
  radiance: 'Accent strength',
  texture: 'Background texture',
  saveError: (message: string) => `The theme could not be saved: ${message}`,
} as const

export const customize = {
  title: 'Settings',
  navLabel: 'Settings sections',
  sections: {
    connections: { title: 'Connections', subtitle: `Accounts and apps ${BRAND.shortName} can use.` },
    settings,
  },
} as const

export const usage = {
  title: 'Usage',
  subtitle: `What ${BRAND.name} has spent on model work, and which key paid for it.`,
  rangeLabel: 'Date range',
  ranges: { '1d': 'Today', '7d': '7 days', '30d': '30 days', mtd: 'This month', last_month: 'Last month' },
  tileTotal: 'Total',
  tileIncluded: 'Included',
  tileOwnKey: 'Your own key',
  requests: (count: number) => formatCount(count, 'request'),
  perDay: 'Per day',
  byModel: 'By model',
  tokens: (formatted: string) => `${formatted} tokens`,
  chartLabel: 'Cost per day',
  noSpendInRange: 'Nothing was spent in this range.',
  emptyTitle: 'No usage recorded yet',
  emptyBody: 'Run a task and what it costs will be recorded here.',
} as const
