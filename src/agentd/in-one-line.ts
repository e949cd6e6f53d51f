/** For texts that others wrote, in a list that the model reads: a line end in one could add an entry of its making. */
export const inOneLine = (text: string): string => text.replaceAll(/[\p{C}\p{Zl}\p{Zp}]+/gu, ' ')
