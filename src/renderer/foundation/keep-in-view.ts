/** A `ref` for the current entry of a scrolling list: it brings the entry into view when it becomes the current one. */
export function keepInView(entry: HTMLElement | null): void {
  entry?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
