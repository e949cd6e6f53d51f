import * as z from 'zod'

/**
 * A group whose members each fall back to their own default, so that one bad value costs only itself. Something
 * that is no group at all reads as the defaults.
 */
export function repairing<Members extends z.ZodRawShape>(
  members: Members,
  defaults: z.output<z.ZodObject<Members>>,
) {
  const repaired = Object.entries(members).map(([name, member]) => [
    name,
    (member as z.ZodType).catch((defaults as Record<string, unknown>)[name]),
  ])
  // The fallbacks change what is accepted, not what comes out.
  return z.object(Object.fromEntries(repaired) as Members).catch(defaults)
}
