/** A line break or a tab in a cell would tear its row apart. Excel writes a carriage return as "_x000D_". */
export const cellText = (text: string): string => text.replace(/(?:_x000D_|[\t\r\n])+/g, ' ')
