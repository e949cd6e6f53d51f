import { existsSync } from 'node:fs'
import { localTime } from '../../../shared/local-time.ts'

const PLATFORM =
  process.platform === 'darwin'
    ? `macOS (${process.arch}) — BSD-flavoured command-line tools; file names are often decomposed (NFD), so normalize before comparing`
    : `Linux (${process.arch}) — GNU command-line tools`

/**
 * What the model is told beside a message. It rides in that message and not in the system text, where a change
 * would cost the provider's cache of the whole history.
 */
export const turnContext = (
  workspace: string | null,
  memories?: string,
  notes: readonly string[] = [],
): Record<string, string> => ({
  environment: [
    workspaceLine(workspace),
    `Platform: ${PLATFORM}`,
    `Date: ${localTime(Date.now())} (${Intl.DateTimeFormat().resolvedOptions().timeZone})`,
    ...notes,
  ].join('\n'),
  ...(memories !== undefined && { memories }),
})

function workspaceLine(workspace: string | null): string {
  if (workspace === null) return 'No workspace folder is attached to this task.'
  // To the agent's tools a missing folder looks like an empty one.
  const gone = existsSync(workspace) ? '' : ' (this folder no longer exists: tell the person)'
  return `Workspace root: ${workspace}${gone}`
}
