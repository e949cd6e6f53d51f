import { BRAND } from '../../../shared/brand.ts'

const SCRATCH_NAME = new RegExp(
  `^(${BRAND.urlScheme}|playwright)-(gallery|m\\d|e2e|visual|test|tmp|workspace)(-|$)`,
  'i',
)
const TEMPORARY_PATH = /(^|\/)(var\/folders|tmp)\//i
const RANDOM_SUFFIX = /-[a-z0-9]{6,}$/i

/** A folder's name as the person is shown it. The names that tools make up mean nothing to them. */
export function workspaceLabel(path: string | null | undefined): string {
  const lastSegment = path?.split('/').findLast(segment => segment !== '')
  const name = lastSegment?.replace(/\.git$/i, '').trim()
  if (!path || !name) return 'This folder'
  const madeUp = SCRATCH_NAME.test(name) || (TEMPORARY_PATH.test(path) && RANDOM_SUFFIX.test(name))
  return madeUp ? 'This folder' : name
}
