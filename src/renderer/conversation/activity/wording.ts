/** At most `max` characters, the ellipsis included. */
export const truncateText = (text: string, max: number): string =>
  text.length <= max ? text : `${text.slice(0, max - 1).trimEnd()}…`

/** A text that is no address stays as it is. */
export const hostOf = (text: string): string =>
  URL.canParse(text) ? new URL(text).hostname.replace(/^www\./, '') : text

/** "list_tasks" and "listTasks" both give "list tasks". */
export const toolWords = (tool: string): string =>
  tool
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .split(/[\s_-]+/)
    .filter(Boolean)
    .join(' ')
    .toLowerCase()
