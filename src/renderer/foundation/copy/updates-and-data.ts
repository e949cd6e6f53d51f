/*
 * Holds the wording for updating the app and for exporting or deleting what it stores. Each of the
 * two objects follows its screen from the title through the action and its progress to the result.
 * Versions, sizes, paths and lists of names arrive as finished text, whereas file counts arrive as
 * numbers and get their noun from formatCount.
 */
import { BRAND } from '../../../shared/brand.ts'
import { formatCount } from '../format/index.ts'

/**
 * In `channelOptions` the `value` is the identifier and the `label` is what people read: `stable`
 * shows as "Steady" and `canary` as "Early". The channel's description uses those labels too, so
 * they are reworded together.
 */
export const updates = {
  title: 'Updates',
  description: `${BRAND.shortName} checks when it starts. Nothing is installed until you restart.`,
  check: 'Check for updates',
  checking: 'Checking…',
  downloading: 'Downloading…',
  upToDate: 'Up to date',
  restart: `Restart ${BRAND.shortName}`,
  restarting: 'Restarting…',
  channel: {
    title: 'Version channel',
    description: 'Early gets new versions first. Steady waits until they have settled.',
  },
  channelOptions: [
    { value: 'stable', label: 'Steady' },
    { value: 'canary', label: 'Early' },
  ],
  notes: {
    available: (version: string) => `Version ${version} is available.`,
    downloading: 'Downloading in the background. You can keep working.',
    ready: (version: string) => `Version ${version} is ready to install.`,
    blocked: `Restart when the current task finishes — ${BRAND.shortName} will not interrupt it.`,
    installing: `${BRAND.shortName} is restarting to install the update.`,
    upToDate: 'This is the newest version.',
    failed: 'Updates could not be checked.',
  },
} as const

/**
 * `confirmLabel` spells out the same word as `confirmWord`. If only one of them changed, the
 * person would be told to type something other than the word stored here.
 */
export const data = {
  title: 'Your data',
  description: `Take a copy of everything ${BRAND.shortName} keeps on this Mac, or remove all of it.`,
  export: {
    title: `Export all ${BRAND.shortName} data`,
    description:
      'One archive with your tasks and their files, your saved tasks, memory and settings. Keys and browser sign-ins are left out.',
    action: 'Export…',
    working: 'Exporting…',
    // The size is inserted as it comes, so (1, "2.0 MB") gives "Exported 1 file · 2.0 MB."
    done: (files: number, size: string) => `Exported ${formatCount(files, 'file')} · ${size}.`,
    skipped: (files: number) =>
      `${formatCount(files, 'file')} could not be included: see manifest.json in it.`,
    failed: 'That export could not be finished.',
    toast: 'Export saved.',
  },
  purge: {
    title: `Delete all ${BRAND.shortName} data`,
    // The account clause brings its own leading space, so without an account the sentence closes
    // cleanly: "Removes everything on this Mac. This cannot be undone."
    description: (hasAccount: boolean) =>
      `Removes everything on this Mac${hasAccount ? ` and closes your ${BRAND.shortName} account` : ''}. This cannot be undone.`,
    action: 'Delete…',
    dialogTitle: `Delete all ${BRAND.shortName} data`,
    dialogBody: 'This removes, permanently:',
    checking: 'Checking what is here…',
    classes: {
      tasks: 'Tasks, messages and history',
      files: 'Files tasks made, and files you attached',
      workspace: `The ${BRAND.shortName} workspace folder`,
      worktrees: 'Managed code checkouts',
      browser: 'Task browser profiles and sign-ins',
      backups: 'Database backups',
      logs: 'Logs and diagnostics',
      credentials: 'Settings, keys and your account session',
    },
    // Expects names already joined into one text, and at least one of them, since nothing here
    // handles an empty list.
    emptyClasses: (names: string) => `Nothing stored yet: ${names}.`,
    paths: (workspace: string, worktrees: string) => `Includes the folders at ${workspace} and ${worktrees}.`,
    keychain: `${BRAND.shortName}'s Keychain entry stays on your Mac. Everything it protected is deleted, so it will hold nothing.`,
    account: `Cloud connections are disconnected and your ${BRAND.shortName} account is closed.`,
    confirmLabel: 'Type delete to confirm',
    confirmWord: 'delete',
    cancel: 'Cancel',
    confirm: 'Delete everything',
    working: 'Deleting…',
    failed: 'Nothing was deleted.',
  },
  pendingRemote: `Your local data is deleted. Closing your ${BRAND.shortName} account is still waiting on a connection, and will finish on its own.`,
} as const
