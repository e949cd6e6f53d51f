/** How many rows a list may return: at least one, at most `most`. */
export const pageLimit = (wanted: number, most: number): number =>
  Math.min(Math.max(Math.floor(wanted), 1), most)
