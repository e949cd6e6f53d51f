/** The scripts that actions run in a visited page, in an isolated world that the page's own scripts cannot reach. */
import { isRecord } from '../../shared/is-record.ts'
import pageScript from './injected/page-script.ts?script'
import type { ElementLocator, Interaction, PageRequest, ProbeCondition, RawElement } from './page-requests.ts'

export const readPageScript = (maxChars: number) => scriptFor({ kind: 'read', maxChars })

export const snapshotScript = (limit: number) => scriptFor({ kind: 'snapshot', limit })

export const focusedElementScript = () => scriptFor({ kind: 'focused' })

export const interactionScript = (interaction: Interaction, target: ElementLocator, value = '') =>
  scriptFor({ kind: 'interact', interaction, target, value })

export const waitProbeScript = (condition: ProbeCondition) => scriptFor({ kind: 'probe', condition })

/** The request, as JSON, is the only thing from outside that enters a script. */
const scriptFor = (request: PageRequest): string =>
  `new Promise(respond => {
    const request = ${JSON.stringify(request).replaceAll('<', '\\u003c')};
    ${pageScript}
  })`

/** Drops whatever is not a well-formed element. */
export function parseRawElements(answer: unknown): RawElement[] {
  if (!Array.isArray(answer)) return []
  return answer
    .filter(isRawElement)
    .map(raw => ({ ...raw, role: typeof raw.role === 'string' ? raw.role : null }))
}

const TEXT_MEMBERS = ['selector', 'signature', 'tag', 'name', 'text', 'state', 'subject']

const isRawElement = (entry: unknown): entry is RawElement =>
  isRecord(entry) &&
  typeof entry.number === 'number' &&
  typeof entry.disabled === 'boolean' &&
  Array.isArray(entry.consequential) &&
  TEXT_MEMBERS.every(name => typeof entry[name] === 'string')
