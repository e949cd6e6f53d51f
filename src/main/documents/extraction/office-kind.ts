export type OfficeKind = 'word' | 'slides' | 'sheet'

export interface OfficeText {
  kind: OfficeKind
  /** Never empty. */
  text: string
  truncated: boolean
}

/** The old binary formats are here so that they are refused with advice, and not as unknown bytes. */
const KIND_BY_EXTENSION = new Map<string, OfficeKind>([
  ['.doc', 'word'],
  ['.docx', 'word'],
  ['.ppt', 'slides'],
  ['.pptx', 'slides'],
  ['.xls', 'sheet'],
  ['.xlsx', 'sheet'],
  ['.xlsm', 'sheet'],
  ['.xlsb', 'sheet'],
])

export const officeKindFor = (extension: string): OfficeKind | undefined =>
  KIND_BY_EXTENSION.get(extension.toLowerCase())
