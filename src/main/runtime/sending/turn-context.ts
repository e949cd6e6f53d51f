import { existsSync } from 'node:fs'

const PLATFORM =
  process.platform === 'darwin'
    ? `macOS (${process.arch}) — BSD-flavoured command-line tools`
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
    // The person's own time, which in UTC may be of another day. Swedish writes it as YYYY-MM-DD hh:mm:ss.
    `Date: ${new Date().toLocaleString('sv').slice(0, 16)} (${Intl.DateTimeFormat().resolvedOptions().timeZone})`,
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
