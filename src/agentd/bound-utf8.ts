/** The end of a text that takes at most so many bytes; a character cut in half reads as a replacement character. */
export function boundUtf8(text: string, maxBytes: number): string {
  if (maxBytes <= 0) return ''
  const bytes = Buffer.from(text)
  return bytes.length <= maxBytes ? text : bytes.subarray(-maxBytes).toString()
}
