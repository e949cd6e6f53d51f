/** What may become part of a path in the archive, which is unpacked by programs that trust it. */

export const UNSAFE_NAME = 'the name cannot be written into an archive path'

export const isSafeId = (text: string): boolean => /^[A-Za-z0-9][\w.-]{0,127}$/.test(text)

export const isSafeEntryName = (text: string): boolean => isSafeId(text) && !text.includes('..')

export const isSafeSegment = (text: string): boolean =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  /^[^\x00-\x1f/\\]{1,255}$/.test(text) && text !== '.' && text !== '..'
