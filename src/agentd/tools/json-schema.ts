/** The few forms of JSON Schema in which the model is told what a tool takes. */
export type JsonSchema = Record<string, unknown>

/**
 * An empty list of required names is left out, and unknown keys are ruled out, in line with zod's
 * strictObject.
 */
export const object = (properties: Record<string, JsonSchema> = {}, required: string[] = []): JsonSchema => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
})

/**
 * A minimum of 0 says nothing and is left out: string(0, 500) gives only the type and maxLength
 * 500.
 */
export const string = (minLength = 0, maxLength?: number): JsonSchema => ({
  type: 'string',
  ...(minLength > 0 && { minLength }),
  ...(maxLength !== undefined && { maxLength }),
})

export const uuid: JsonSchema = { type: 'string', format: 'uuid' }

export const choice = (...values: string[]): JsonSchema => ({ type: 'string', enum: values })

export const boolean: JsonSchema = { type: 'boolean' }

export const integer = (minimum: number, maximum?: number): JsonSchema => ({
  type: 'integer',
  minimum,
  ...(maximum !== undefined && { maximum }),
})

/**
 * The maximum has no default, so no list is offered to the model without an upper bound.
 */
export const list = (items: JsonSchema, minItems: number, maxItems: number): JsonSchema => ({
  type: 'array',
  items,
  ...(minItems > 0 && { minItems }),
  maxItems,
})
