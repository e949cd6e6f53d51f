/** Whether a value has members to read by name. Of null and of lists the type alone would say so, too. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
