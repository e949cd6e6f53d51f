/** A line break or a tab in a cell would tear its row apart. Excel writes a carriage return as "_x000D_". */
export const cellText = (text: string): string => text.replace(/(?:_x000D_|[\t\r\n])+/gi, ' ')

/**
 * One line with a tab between the cells, so that columns stay aligned; empty when all of them are. Paragraphs in a cell
 * have a mark between them, since "Anna Maria" may be two people.
 */
export function rowText(cells: readonly string[]): string {
  const row = cells.map(cell => cellText(cell.trim().replace(/\n{2,}/g, ' / '))).join('\t')
  return row.trim() && row
}
