const FENCE = /^[ \t]{0,3}(`{3,}|~{3,})/
const FENCE_AT_ANY_DEPTH = /^[ \t]*(`{3,}|~{3,})/

/** The run of backticks or tildes of a fence line. In a nested list a fence is indented further than elsewhere. */
export const fenceOf = (line: string, inList = false): string | undefined =>
  (inList ? FENCE_AT_ANY_DEPTH : FENCE).exec(line)?.[1]

/** A fence closes with the character that opened it, at least as many times. */
export const closesFence = (run: string | undefined, open: string): boolean => run?.startsWith(open) ?? false

export function insideUnclosedFence(text: string): boolean {
  let open: string | undefined
  for (const line of text.split('\n')) {
    const run = fenceOf(line)
    if (!open) open = run
    else if (closesFence(run, open)) open = undefined
  }
  return open !== undefined
}
