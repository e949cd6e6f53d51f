const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200f\ufb1d-\ufdfd\ufe70-\ufefc]/
const INLINE_LINK = /\[([^[\]]*)\]\([^()]*\)/g

/** Any right-to-left letter that the reader sees decides; one in the target of a link does not. */
export function resolveDir(content: string): 'ltr' | 'rtl' {
  return RIGHT_TO_LEFT.test(content) && RIGHT_TO_LEFT.test(content.replace(INLINE_LINK, '$1')) ? 'rtl' : 'ltr'
}
