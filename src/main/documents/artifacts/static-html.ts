const POLICY =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; font-src 'none'; connect-src 'none'; frame-src 'none'"

/*
 * Each pattern takes linear time. Where a tag is never closed, a second choice captures all the rest to put it back, so
 * that the search is not begun again at every later tag; an attribute is tried only at the start of its white space.
 */
const SCRIPTS = /<script\b[^>]*>.*?<\/script\s*>|(<script\b.*)/gis
const EMBEDDING_TAGS =
  /<\/?(?:iframe|object|embed|base|meta|link)\b[^>]*>|(<\/?(?:iframe|object|embed|base|meta|link)\b.*)/gis
const EVENT_HANDLERS = /(?<!\s)\s+on[a-z]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)/gi
const SCRIPT_ADDRESSES = /(?<!\s)\s+(?:href|src)\s*=\s*(["'])\s*(?:javascript:|data:text\/html).*?\1/gis

/** For the preview. What keeps scripts from running there is the policy and the sandboxed frame; this only tidies. */
export function sanitizeStaticHtml(html: string): string {
  const cleaned = html
    .replace(SCRIPTS, '$1')
    .replace(EMBEDDING_TAGS, '$1')
    .replace(EVENT_HANDLERS, '')
    .replace(SCRIPT_ADDRESSES, '')
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">${cleaned}`
}
