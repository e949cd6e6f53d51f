import * as z from 'zod'

export const NO_INPUT = z.strictObject({})

/** Counts UTF-16 code units, like every other limit of the tools; the library's own bounds count code points. */
export const text = (least: number, most: number) =>
  z.string().refine(({ length }) => length >= least && length <= most, {
    error: `Expected ${least} to ${most} characters.`,
    abort: true,
  })

export const integer = (least: number, most: number) => z.int().min(least).max(most)

/** An id of letters, digits, "_" and "-": nothing in it can mean anything to a path or a query. */
export const PLAIN_ID = text(1, 200).regex(/^[\w-]+$/)

/** For a value that becomes one segment of a path. Percent-encoding leaves dots alone, and these two would climb. */
export const pathSegment = (schema: z.ZodString) =>
  schema.refine(value => value !== '.' && value !== '..', 'Expected a name other than "." and "..".')
