/*
 * Pins down how requested names become file names, with a fallback title that itself holds
 * slashes.
 */
import { expect, test } from 'vitest'
import { safeFileName } from './safe-file-name.ts'

test.each([
  ['Q3/report.DOCX', 'report.docx'],
  ['notes.pptx', 'notes.pptx.docx'],
  [' . .. ', 'document.docx'],
  ['a:b?*c\n', 'a-b-c.docx'],
  ['．．／up', 'up.docx'],
  ['reports/Minutes 12/28/2026', 'Minutes 12-28-2026.docx'],
  ['  ', 'Yes-No 1-2.docx'],
  [`${'a'.repeat(119)}😀`, `${'a'.repeat(119)}.docx`],
])('%j becomes %j', (requested, name) => {
  expect(safeFileName(requested, 'docx', 'Yes/No 1/2')).toBe(name)
})

// In UTF-8 this character takes 3 bytes: 83 make 249, with ".xlsx" 254, and one more would exceed
// 255.
test.runIf(process.platform === 'linux')('a name of wide characters fits into 255 bytes', () => {
  expect(safeFileName('語'.repeat(120), 'xlsx', '')).toBe(`${'語'.repeat(83)}.xlsx`)
})
