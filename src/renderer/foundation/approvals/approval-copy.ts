import { BRAND } from '../../../shared/brand.ts'
import { operationWords } from '../../../shared/connections.ts'
import { countDeletedFiles } from '../../../shared/patch-preview.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { formatCount } from '../format/index.ts'

export interface ApprovalCopy {
  title: string
  /** The end of the title, when that is a site. */
  site?: string
  caution: string | null
  confirmLabel: string
}

/** Connector operations whose result other people see. */
const OUTGOING_OPERATION = /(^|\.)(send|publish|share|invite)|comment/i

const ASKS_AGAIN = `${BRAND.shortName} asks again where a button seems to order, pay, send, publish or delete`

/** What "For this task" allows, to follow these words. */
export function taskGrantCopy({ action }: Pick<PresentedApproval, 'action'>): string {
  if (action.kind === 'command') return 'all commands without internet'
  if (action.kind !== 'browser') return 'all actions of this kind'
  switch (action.action.text) {
    case 'click':
      return `all clicks on this site. ${ASKS_AGAIN}`
    case 'press':
      return `all keys on this site. ${ASKS_AGAIN}`
    case 'type':
      return 'adding text to all fields on this site'
    default:
      return 'filling in all fields on this site'
  }
}

/** The words of an approval card. */
export function approvalCopy({ action }: Pick<PresentedApproval, 'action'>): ApprovalCopy {
  switch (action.kind) {
    case 'fileChange': {
      const deleted = countDeletedFiles(action.patchPreview)
      return {
        title: `Update ${formatCount(action.paths.length, 'file')}`,
        caution: deleted > 0 ? `Deletes ${formatCount(deleted, 'file')}.` : null,
        confirmLabel: 'Apply',
      }
    }
    case 'network':
      return { title: `Connect to ${action.host.text}`, caution: null, confirmLabel: 'Allow' }
    case 'connector': {
      const title = capitalized(operationWords(action.connector.text, action.operation.text))
      return OUTGOING_OPERATION.test(action.operation.text)
        ? { title, caution: 'Other people may see this.', confirmLabel: 'Send' }
        : { title, caution: 'This changes the connected app.', confirmLabel: 'Allow' }
    }
    case 'browser': {
      const verb = capitalized(action.action.text)
      const origin = action.origin.text
      const site = origin && origin !== 'unknown origin' ? origin : undefined
      return {
        title: `${verb} on ${site ?? 'this page'}`,
        site,
        caution: 'This may submit or change something on the page.',
        confirmLabel: action.allowTaskGrant ? 'Allow once' : 'Allow',
      }
    }
    default:
      // The card shows the exact command, so there is no general warning.
      return {
        title: 'Run this command?',
        caution: action.networkRequested ? 'Uses the internet.' : null,
        confirmLabel: 'Run',
      }
  }
}

const capitalized = (words: string): string => words.replace(/^./, first => first.toUpperCase())
