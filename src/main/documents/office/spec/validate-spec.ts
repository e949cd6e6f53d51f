import { invalid } from '../office-error.ts'
import { record } from './field-rules.ts'
import type { OfficeSpec } from './office-spec.ts'
import { checkPresentation } from './validate-presentation.ts'
import { checkSpreadsheet } from './validate-spreadsheet.ts'
import { checkWordDocument } from './validate-word.ts'

const MAX_TOTAL_CHARACTERS = 500_000

/** Each check returns the number of characters that the file would hold. */
const FORMATS = [
  { format: 'docx', label: 'Word document', check: checkWordDocument },
  { format: 'pptx', label: 'PowerPoint', check: checkPresentation },
  { format: 'xlsx', label: 'Spreadsheet', check: checkSpreadsheet },
]

/** Fails with a sentence on the first thing that is wrong. The writers rely on it and check nothing again. */
export function assertValidOfficeSpec(value: unknown): asserts value is OfficeSpec {
  const spec = record(value, 'An Office specification is required.')
  const { label, check } =
    FORMATS.find(({ format }) => format === spec.format) ??
    invalid('Office format must be DOCX, PPTX, or XLSX.')
  if (check(spec) > MAX_TOTAL_CHARACTERS) invalid(`${label} content is too large.`)
}
