/*
 * Builds the JSON Schemas that tell the model what the document, presentation and spreadsheet
 * tools take. Lengths and counts stand here a second time beside those of the zod schemas in
 * office-formats.ts, so a changed limit has to be changed in both; only descriptions are taken
 * over, by noted. The zod side trims some texts before it measures them: a document title of one
 * blank fits minLength 1 here and is still refused there.
 */
import { choice, type JsonSchema, list, object, string } from '../json-schema.ts'
import { PresentationSlide, SpreadsheetCell, SpreadsheetColumn, SpreadsheetSheet } from './office-formats.ts'

/** Copies the description of a field's zod schema into its JSON Schema. */
const noted = (schema: JsonSchema, { description }: { description?: string | undefined }): JsonSchema => ({
  ...schema,
  description,
})

const sourceReferences = list(
  object(
    {
      title: string(1, 500),
      url: { ...string(0, 4096), format: 'uri' },
      cited_text: string(0, 2000),
    },
    ['title', 'url'],
  ),
  0,
  50,
)

/**
 * The constant type tells the variants apart and is required in each, so block('pageBreak') is an
 * object with nothing but its type. Bullets and numbered lists share one variant with two possible
 * types, which is why that one is built with object and choice instead.
 */
const block = (type: string, properties: Record<string, JsonSchema> = {}, required: string[] = []) =>
  object({ type: { type: 'string', const: type }, ...properties }, ['type', ...required])

export const DOCUMENT_SCHEMA = object(
  {
    file_name: string(1, 255),
    title: string(1, 500),
    subtitle: string(0, 1000),
    author: string(0, 200),
    blocks: list(
      {
        anyOf: [
          block('heading', { text: string(0, 2000), level: { type: 'number', enum: [1, 2, 3] } }, ['text']),
          block('paragraph', { text: string(0, 20_000) }, ['text']),
          object({ type: choice('bullets', 'numbered'), items: list(string(0, 2000), 1, 100) }, [
            'type',
            'items',
          ]),
          block(
            'table',
            {
              headers: list(string(0, 1000), 1, 8),
              rows: list(list(string(0, 5000), 0, 8), 0, 200),
            },
            ['headers', 'rows'],
          ),
          block('pageBreak'),
        ],
      },
      1,
      250,
    ),
    source_references: sourceReferences,
  },
  ['title', 'blocks'],
)

/**
 * Only the descriptions are read from these fields. They carry budgets that can be tighter than
 * the limit: a slide title may have 120 characters, but the text asks for under 100 on title and
 * section slides.
 */
const slide = PresentationSlide.shape
export const PRESENTATION_SCHEMA = object(
  {
    file_name: string(1, 255),
    title: string(0, 500),
    author: string(0, 200),
    subject: string(0, 500),
    slides: list(
      object(
        {
          layout: choice('title', 'content', 'section'),
          title: noted(string(1, 120), slide.title),
          subtitle: noted(string(0, 500), slide.subtitle),
          body: noted(string(0, 1400), slide.body),
          bullets: list(string(0, 1000), 0, 20),
          speaker_notes: string(0, 10_000),
        },
        ['title'],
      ),
      1,
      100,
    ),
    source_references: sourceReferences,
  },
  ['slides'],
)

/**
 * Used for the rows and for the totals, so both accept the same five forms of a cell.
 */
const cell = noted(
  {
    anyOf: [
      string(0, 2000),
      { type: 'number' },
      { type: 'boolean' },
      { type: 'null' },
      object({ formula: string(1, 512) }, ['formula']),
    ],
  },
  SpreadsheetCell,
)

const sheet = SpreadsheetSheet.shape
export const SPREADSHEET_SCHEMA = object(
  {
    file_name: string(1, 255),
    title: string(0, 500),
    author: string(0, 200),
    sheets: list(
      object(
        {
          name: noted(string(1, 31), sheet.name),
          columns: list(
            object(
              {
                header: string(1, 200),
                type: noted(
                  choice('text', 'number', 'currency', 'percent', 'date', 'boolean'),
                  SpreadsheetColumn.shape.type,
                ),
              },
              ['header'],
            ),
            1,
            40,
          ),
          rows: noted(list(list(cell, 0, 40), 1, 1000), sheet.rows),
          totals: noted(list(cell, 0, 40), sheet.totals),
        },
        ['name', 'columns', 'rows'],
      ),
      1,
      10,
    ),
    source_references: sourceReferences,
  },
  ['sheets'],
)
