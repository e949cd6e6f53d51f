/*
 * Defines with zod what the three office tools accept as arguments, and infers nothing beyond
 * that: the schemas check, trim and describe, but write no file. Each tool has one outer schema,
 * made up of smaller ones for blocks, slides, sheets, columns and cells. The objects are strict,
 * so an unknown key fails the whole call instead of being dropped. The descriptions are also read
 * by office-definitions.ts, which shows them to the model.
 */
import * as z from 'zod'

/**
 * Trimming comes before the length check, so a name of blanks only is refused as empty, while
 * leaving the name out is allowed.
 */
const fileName = z.string().trim().min(1).max(255).optional()

const sourceReferences = z
  .array(
    z.strictObject({
      title: z.string().trim().min(1).max(500),
      url: z.url().max(4096),
      cited_text: z.string().max(2000).optional(),
    }),
  )
  .max(50)
  .optional()

/**
 * The type picks the one variant that is checked, so an error speaks of that variant and not of
 * all five.
 */
const WordBlock = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('heading'),
    text: z.string().max(2000),
    level: z.literal([1, 2, 3]).optional(),
  }),
  z.strictObject({ type: z.literal('paragraph'), text: z.string().max(20_000) }),
  z.strictObject({
    type: z.enum(['bullets', 'numbered']),
    items: z.array(z.string().max(2000)).min(1).max(100),
  }),
  z.strictObject({
    type: z.literal('table'),
    headers: z.array(z.string().max(1000)).min(1).max(8),
    rows: z.array(z.array(z.string().max(5000)).max(8)).max(200),
  }),
  z.strictObject({ type: z.literal('pageBreak') }),
])

export const CreateDocumentArgs = z.strictObject({
  file_name: fileName,
  title: z.string().trim().min(1).max(500),
  subtitle: z.string().max(1000).optional(),
  author: z.string().max(200).optional(),
  blocks: z.array(WordBlock).min(1).max(250),
  source_references: sourceReferences,
})

/**
 * Each describe stands last in its chain, after optional, because a description belongs to the
 * schema it is called on and the shape holds that outermost one. The budgets in the texts are
 * advice to the model; only min and max are enforced here.
 */
export const PresentationSlide = z.strictObject({
  layout: z.enum(['title', 'content', 'section']).optional(),
  title: z
    .string()
    .trim()
    .min(1)
    .max(120)
    .describe('Budget: under 100 characters on title and section slides, under 120 on content slides.'),
  subtitle: z
    .string()
    .max(500)
    .optional()
    .describe(
      'Budget: under 240 characters on title slides, and subtitle plus body under 300 on section slides.',
    ),
  body: z
    .string()
    .max(1400)
    .optional()
    .describe(
      'Budget: a content slide holds ~16 estimated lines total across body and bullets — about 1,400 characters of body only when there are no bullets.',
    ),
  bullets: z.array(z.string().max(1000)).max(20).optional(),
  speaker_notes: z.string().max(10_000).optional(),
})

export const CreatePresentationArgs = z.strictObject({
  file_name: fileName,
  title: z.string().max(500).optional(),
  author: z.string().max(200).optional(),
  subject: z.string().max(500).optional(),
  slides: z.array(PresentationSlide).min(1).max(100),
  source_references: sourceReferences,
})

/**
 * Text that starts with = still matches the string form; a formula is told only by the object with
 * the key formula.
 */
export const SpreadsheetCell = z
  .union([
    z.string().max(2000),
    z.number(),
    z.boolean(),
    z.null(),
    z.strictObject({ formula: z.string().trim().min(1).max(512) }),
  ])
  .describe(
    'A string, a number, a boolean, null (an empty styled cell), or {"formula": "=SUM(B2:B10)"} for a live formula.',
  )

export const SpreadsheetColumn = z.strictObject({
  header: z.string().trim().min(1).max(200),
  type: z
    .enum(['text', 'number', 'currency', 'percent', 'date', 'boolean'])
    .optional()
    .describe(
      'Display hint: sets the number format and width. percent takes fractions (0.42 renders as 42.0%); date takes YYYY-MM-DD strings.',
    ),
})

/**
 * The descriptions ask for more than is checked here: unique names, the barred characters and one
 * cell per column are not enforced by this schema. With three columns, a row of two cells passes,
 * so code that takes the parsed sheet cannot count on equal lengths.
 */
export const SpreadsheetSheet = z.strictObject({
  name: z
    .string()
    .trim()
    .min(1)
    .max(31)
    .describe('Unique tab name, at most 31 characters, without [ ] : * ? / \\.'),
  columns: z.array(SpreadsheetColumn).min(1).max(40),
  rows: z
    .array(z.array(SpreadsheetCell).max(40))
    .min(1)
    .max(1000)
    .describe('Budget: up to 1,000 rows of exactly one cell per column.'),
  totals: z
    .array(SpreadsheetCell)
    .max(40)
    .optional()
    .describe(
      'Optional bold totals row, one cell per column — use formulas like =SUM(B2:B10), not frozen numbers.',
    ),
})

/**
 * At the limits this lets through 10 sheets of 1000 rows with 40 cells, which is 400,000 cells
 * before totals.
 */
export const CreateSpreadsheetArgs = z.strictObject({
  file_name: fileName,
  title: z.string().max(500).optional(),
  author: z.string().max(200).optional(),
  sheets: z.array(SpreadsheetSheet).min(1).max(10),
  source_references: sourceReferences,
})
