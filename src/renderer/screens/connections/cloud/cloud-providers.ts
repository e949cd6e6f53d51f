/*
 * Holds the fixed facts about the cloud services: the groups they are listed in, and the texts
 * their rows show. The section screen walks the groups to decide which rows appear and in what
 * order, and each row then looks up its texts by provider id.
 */
import { BRAND } from '../../../../shared/brand.ts'
import { type CloudProviderId, CONNECTOR_LABELS } from '../../../../shared/connections.ts'

/**
 * `as const` keeps the ids as literals, so they can be passed on as provider ids. An id missing
 * here gets no row, and the compiler does not notice.
 */
export const CLOUD_PROVIDER_GROUPS = [
  { label: 'Google Workspace', providers: ['google-drive', 'gmail', 'google-calendar'] },
  { label: 'Work', providers: ['slack', 'notion', 'linear'] },
  { label: 'Developer', providers: ['github'] },
] as const

/**
 * Builds the texts that differ only by name. Without a `connectLabel` the button reads "Connect"
 * plus the display name; GitHub passes its own wording.
 */
function provider(id: CloudProviderId, description: string, connectLabel?: string) {
  const displayName = CONNECTOR_LABELS[id]
  return {
    displayName,
    description,
    connectLabel: connectLabel ?? `Connect ${displayName}`,
    connectError: `${displayName} could not be connected.`,
    unavailableNote: `${displayName} needs an ${BRAND.name} account to connect.`,
  }
}

/**
 * The `Record` type demands an entry for each provider id. Key and first argument have to agree,
 * since the argument picks the display name.
 */
export const CLOUD_PROVIDERS: Record<CloudProviderId, ReturnType<typeof provider>> = {
  github: provider(
    'github',
    'Connect your GitHub account to read repositories and issues. Creating an issue or draft pull request always uses an exact action approval.',
    'Connect with GitHub',
  ),
  'google-drive': provider(
    'google-drive',
    `Connect Google Drive to create and update files. ${BRAND.name} sees only files it created or that you shared with it; reversible changes can be allowed for one task.`,
  ),
  gmail: provider(
    'gmail',
    'Read and search mail from Gmail. Sending always shows the exact recipients, subject and body for approval.',
  ),
  'google-calendar': provider(
    'google-calendar',
    'Read calendars and events, and create events without inviting attendees. You can allow event creation for one task.',
  ),
  slack: provider(
    'slack',
    'Read channels and recent messages. Sending a message always requires approval for that exact channel and text.',
  ),
  notion: provider(
    'notion',
    'Search and read shared pages; creating or appending can be allowed for one task, while replacing content stays exact.',
  ),
  linear: provider(
    'linear',
    'Read teams and issues. Issue updates can be allowed for one task; new issues and comments remain exact approvals.',
  ),
}
