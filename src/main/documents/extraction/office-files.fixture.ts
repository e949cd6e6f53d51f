import { strToU8, zipSync } from 'fflate'

/** A package of the given parts, written by a library that shares no code with our reader. */
export const officeFile = (parts: Record<string, string>): Buffer =>
  Buffer.from(zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]))))

export const wordFile = (body: string): Buffer =>
  officeFile({ 'word/document.xml': `<w:body>${body}</w:body>` })

export const paragraph = (text: string): string => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
