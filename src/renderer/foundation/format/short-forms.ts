/** At most `max` characters, the ellipsis included. */
export const truncateText = (text: string, max: number): string =>
  text.length <= max ? text : `${text.slice(0, max - 1).trimEnd()}…`

/** The host name of a URL, without "www.". A text that is no URL is returned as it is. */
export const hostOf = (text: string): string =>
  URL.canParse(text) ? new URL(text).hostname.replace(/^www\./, '') : text

/** The last component of a path, with either kind of separator. */
export const basename = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? ''
